import { getBinaryNodeChild, getBinaryNodeChildren, getBinaryNodeChildString } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { USyncProtocol } from '../protocol'
import type { USyncUser } from '../usync-user'

export interface BotProfile {
  isDefault: boolean
  jid?: string
  name?: string
  attributes?: string
  description?: string
  category?: string
  personaId?: string
  commandsDescription?: string
  commands: { name?: string; description?: string }[]
  prompts: string[]
}

export class USyncBotProfileProtocol implements USyncProtocol<BotProfile> {
  readonly name = 'bot'

  getQueryElement(): BinaryNode {
    return { tag: 'bot', attrs: {}, content: [{ tag: 'profile', attrs: { v: '1' } }] }
  }

  getUserElement({ personaId }: USyncUser): BinaryNode {
    return { tag: 'bot', attrs: {}, content: [{ tag: 'profile', attrs: { persona_id: personaId } }] }
  }

  /** The profile is a child of the node itself, or of a nested `bot` element. */
  parser(node: BinaryNode): BotProfile | null {
    const profile = getBinaryNodeChild(getBinaryNodeChild(node, 'bot') ?? node, 'profile')
    if (!profile) return null

    const commands = getBinaryNodeChild(profile, 'commands')
    const prompts = getBinaryNodeChild(profile, 'prompts')
    return {
      isDefault: getBinaryNodeChild(profile, 'default') !== undefined,
      jid: node.attrs.jid,
      name: getBinaryNodeChildString(profile, 'name'),
      attributes: getBinaryNodeChildString(profile, 'attributes'),
      description: getBinaryNodeChildString(profile, 'description'),
      category: getBinaryNodeChildString(profile, 'category'),
      personaId: profile.attrs.persona_id,
      commandsDescription: getBinaryNodeChildString(commands, 'description'),
      commands: getBinaryNodeChildren(commands, 'command').map(command => ({
        name: getBinaryNodeChildString(command, 'name'),
        description: getBinaryNodeChildString(command, 'description'),
      })),
      prompts: getBinaryNodeChildren(prompts, 'prompt').map(promptText),
    }
  }
}

const promptText = (prompt: BinaryNode): string =>
  [getBinaryNodeChildString(prompt, 'emoji'), getBinaryNodeChildString(prompt, 'text')].filter(Boolean).join(' ')
