import { getBinaryNodeChild, reduceBinaryNodeToDictionary } from '../../WABinary/generic-utils'
import { USER_SERVER_JID } from '../../WABinary/jid-utils'
import { emit } from '../emit'
import type { ChatsState, ServerProps } from './state'

export const defaultServerProps = (): ServerProps => ({
  privacyTokenOn1to1: true,
  profilePicPrivacyToken: true,
  lidTrustedTokenIssueToLid: false,
})

/** The server identifies a prop by either its code or its name. */
const PROPS = [
  ['privacyTokenOn1to1', '10518', 'privacy_token_sending_on_all_1_on_1_messages'],
  ['profilePicPrivacyToken', '9666', 'profile_scraping_privacy_token_in_photo_iq'],
  ['lidTrustedTokenIssueToLid', '14303', 'lid_trusted_token_issue_to_lid'],
] as const

/** Fetches the server props. Those missing from the reply keep their values. */
export async function fetchProps(chats: ChatsState): Promise<Record<string, string | undefined>> {
  const { core, config, serverProps } = chats
  const { creds } = core.authState
  const answer = await core.query({
    tag: 'iq',
    attrs: { to: USER_SERVER_JID, xmlns: 'abt', type: 'get' },
    content: [{ tag: 'props', attrs: { protocol: '1', hash: creds.lastPropHash || undefined } }],
  })
  const node = getBinaryNodeChild(answer, 'props')
  if (node?.attrs.hash) {
    creds.lastPropHash = node.attrs.hash
    emit(chats.core, 'creds.update', creds)
  }

  const props = reduceBinaryNodeToDictionary(node, 'prop')
  for (const [field, code, name] of PROPS) {
    const value = props[code] ?? props[name]
    if (value !== undefined) serverProps[field] = value === 'true' || value === '1'
  }
  config.logger.debug({ serverProps }, 'fetched props')
  return props
}
