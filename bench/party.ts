import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { pino } from 'pino'
import { type Service, startService } from '../dev/service'
import { makeWASocket } from '../lib/Socket'
import { useMultiFileAuthState } from '../lib/Utils/keys/use-multi-file-auth-state'

export const logger = pino({ level: 'silent' })

/** Host's phone, guests and service, in a process of their own: their work is not to count. */
export interface Party {
  /** For processes that are to find the service. This one does already. */
  environment: Record<string, string>
  ask(what: string, argument?: string): Promise<unknown>
  stop(): void
}

/** What a subject can ask of its party. "scan" links a device with the host's phone. */
export type PartyCommands = Record<string, (argument: string) => unknown> & { scan(qr: string): unknown }

/** `subject` is the address of a module whose `playParty` says who comes. */
export async function startParty(subject: string): Promise<Party> {
  const [here, there] = [import.meta.url, subject].map(url => JSON.stringify(url))
  const program = `import { serveParty } from ${here}; import { playParty } from ${there}; serveParty(playParty)`
  const child: ChildProcess = spawn(process.execPath, [...process.execArgv, '--input-type=module', '--eval', program], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    serialization: 'advanced',
  })
  const [environment] = await once(child, 'message')
  Object.assign(process.env, environment)
  return {
    environment,
    async ask(what, argument) {
      const answer = once(child, 'message')
      child.send({ what, argument })
      return (await answer)[0]
    },
    stop: () => child.disconnect(),
  }
}

export async function serveParty(play: (service: Service) => PartyCommands): Promise<void> {
  const service = await startService()
  const commands = play(service)
  process.on('message', async ({ what, argument }: { what: string; argument: string }) => {
    process.send?.((await commands[what]?.(argument)) ?? 'done')
  })
  process.once('disconnect', () => service.stop().finally(process.exit))
  process.send?.(service.environment)
}

/** A socket of the engine, with its credentials in a folder. */
export async function connect(folder: string) {
  const { state, saveCreds } = await useMultiFileAuthState(folder)
  const socket = makeWASocket({ auth: state, logger })
  socket.ev.on('creds.update', saveCreds)
  return { socket, state, saveCreds }
}

/** Links a new device with the host's phone, and connects it. */
export async function connectLinked(folder: string, party: Party): ReturnType<typeof connect> {
  const unlinked = await connect(folder)
  await unlinked.socket
    .waitForConnectionUpdate(async ({ qr }) => {
      if (qr) await party.ask('scan', qr)
      return false
    })
    .catch(() => {})
  await unlinked.saveCreds()

  const connected = await connect(folder)
  await connected.socket.waitForConnectionUpdate(async ({ connection }) => connection === 'open')
  return connected
}
