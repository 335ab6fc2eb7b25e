import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { pino } from 'pino'
import { type Service, startService } from '../dev/service'
import { makeWASocket } from '../lib/Socket'
import { useMultiFileAuthState } from '../lib/Utils/keys/use-multi-file-auth-state'

export const logger = pino({ level: 'silent' })

/** The service with the host's phone and the guests, in a child process, so that their work is not measured. */
export interface ServiceProcess {
  /** The variables that point a process at the service. Already set in this one. */
  environment: Record<string, string>
  ask(what: string, argument?: string): Promise<unknown>
  stop(): void
}

/** The commands that a benchmark can send to its service. "scan" pairs a device with the host's phone. */
export type ServiceCommands = Record<string, (argument: string) => unknown> & { scan(qr: string): unknown }

/** `subject` is the URL of a module whose `setUpService` sets up the accounts and returns the commands. */
export async function startServiceProcess(subject: string): Promise<ServiceProcess> {
  const [here, there] = [import.meta.url, subject].map(url => JSON.stringify(url))
  const program = `import { serveCommands } from ${here}; import { setUpService } from ${there}; serveCommands(setUpService)`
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

export async function serveCommands(setUp: (service: Service) => ServiceCommands): Promise<void> {
  const service = await startService()
  const commands = setUp(service)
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

/** Pairs a new device with the host's phone, then reconnects and waits for "open". */
export async function connectLinked(folder: string, serviceProcess: ServiceProcess): ReturnType<typeof connect> {
  const unlinked = await connect(folder)
  await unlinked.socket
    .waitForConnectionUpdate(async ({ qr }) => {
      if (qr) await serviceProcess.ask('scan', qr)
      return false
    })
    .catch(() => {})
  await unlinked.saveCreds()

  const connected = await connect(folder)
  await connected.socket.waitForConnectionUpdate(async ({ connection }) => connection === 'open')
  return connected
}
