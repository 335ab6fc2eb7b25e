import type { BusinessDay, BusinessProfileUpdate } from '../../Types/business'
import type { WAMediaUpload } from '../../Types/message-content'
import { StatusError } from '../../Types/status-error'
import { isStringNullOrEmpty } from '../../Utils/common/generics'
import type { BinaryNode } from '../../WABinary/types'
import type { CoreSocket } from '../core'
import { node } from '../nodes'
import { queryAnswered } from '../query-answered'
import type { MessagesSocket } from '../sending'
import { uploadPicture } from './pictures'
import { businessRequest, textNode } from './request'

/** Misspelt, but callers depend on the name. */
export function updateBussinesProfile(socket: CoreSocket, profile: BusinessProfileUpdate): Promise<BinaryNode> {
  const { websites, hours } = profile
  const texts = (['address', 'email', 'description'] as const).flatMap(tag =>
    profile[tag] == null ? [] : textNode(tag, profile[tag]),
  )
  return changeProfile(socket, [
    ...texts,
    ...(websites ?? []).map(website => textNode('website', website)),
    ...(hours ? [node('business_hours', { timezone: hours.timezone }, hours.days.map(dayNode))] : []),
  ])
}

const dayNode = ({ day, mode, openTimeInMinutes, closeTimeInMinutes }: BusinessDay): BinaryNode =>
  node('business_hours_config', {
    day_of_week: day,
    mode,
    ...(mode === 'specific_hours' && {
      open_time: openTimeInMinutes?.toString(),
      close_time: closeTimeInMinutes?.toString(),
    }),
  })

/** Returns the photo's id, which `removeCoverPhoto` takes. */
export async function updateCoverPhoto(socket: MessagesSocket, photo: WAMediaUpload): Promise<number | string> {
  const { waUploadToServer: upload, logger } = socket
  const { fbid, meta_hmac: token, ts } = await uploadPicture(photo, 'biz-cover-photo', { upload, logger })
  if (isStringNullOrEmpty(fbid) || isStringNullOrEmpty(token) || isStringNullOrEmpty(ts)) {
    throw new StatusError('Cover photo upload gave no fbid, meta_hmac or ts')
  }
  await changeProfile(socket, [node('cover_photo', { id: `${fbid}`, op: 'update', token, ts: `${ts}` })])
  return fbid
}

export const removeCoverPhoto = (socket: CoreSocket, id: number | string): Promise<BinaryNode> =>
  changeProfile(socket, [node('cover_photo', { op: 'delete', id: `${id}` })])

function changeProfile(socket: CoreSocket, changes: BinaryNode[]): Promise<BinaryNode> {
  const delta = node('business_profile', { v: '3', mutation_type: 'delta' }, changes)
  return queryAnswered(socket, businessRequest({ type: 'set', xmlns: 'w:biz' }, delta))
}
