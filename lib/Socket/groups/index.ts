import type { SocketConfig } from '../../Types/config'
import type { BinaryNode } from '../../WABinary/types'
import { makeChatsSocket } from '../chats'
import { extendLayer, membersOf } from '../layer'
import { groupCreate, groupFetchAllParticipating, groupMetadata, onDirtyGroups } from './directory'
import {
  groupAcceptInvite,
  groupAcceptInviteV4,
  groupGetInviteInfo,
  groupInviteCode,
  groupRevokeInvite,
  groupRevokeInviteV4,
} from './invites'
import {
  groupLeave,
  groupParticipantsUpdate,
  groupRequestParticipantsList,
  groupRequestParticipantsUpdate,
} from './participants'
import {
  groupJoinApprovalMode,
  groupMemberAddMode,
  groupSettingUpdate,
  groupToggleEphemeral,
  groupUpdateDescription,
  groupUpdateSubject,
} from './settings'

export type GroupsSocket = ReturnType<typeof makeGroupsSocket>

export function makeGroupsSocket(config: SocketConfig) {
  const chats = makeChatsSocket(config)
  chats.ws.on('CB:ib,,dirty', (stanza: BinaryNode) => onDirtyGroups(chats, stanza))

  const own = membersOf(chats)
  return extendLayer(chats, {
    groupMetadata: own(groupMetadata),
    groupCreate: own(groupCreate),
    groupFetchAllParticipating: own(groupFetchAllParticipating),

    groupLeave: own(groupLeave),
    groupParticipantsUpdate: own(groupParticipantsUpdate),
    groupRequestParticipantsList: own(groupRequestParticipantsList),
    groupRequestParticipantsUpdate: own(groupRequestParticipantsUpdate),

    groupInviteCode: own(groupInviteCode),
    groupRevokeInvite: own(groupRevokeInvite),
    groupGetInviteInfo: own(groupGetInviteInfo),
    groupAcceptInvite: own(groupAcceptInvite),
    groupRevokeInviteV4: own(groupRevokeInviteV4),
    groupAcceptInviteV4: chats.ev.createBufferedFunction(own(groupAcceptInviteV4)),

    groupUpdateSubject: own(groupUpdateSubject),
    groupUpdateDescription: own(groupUpdateDescription),
    groupToggleEphemeral: own(groupToggleEphemeral),
    groupSettingUpdate: own(groupSettingUpdate),
    groupMemberAddMode: own(groupMemberAddMode),
    groupJoinApprovalMode: own(groupJoinApprovalMode),
  })
}
