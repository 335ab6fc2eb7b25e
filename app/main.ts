/*
 * Wires up the background runtime and decides whether it connects by itself. The shell's channel
 * is wrapped first, and everything after that sends through the wrapper. Then the host is prepared
 * and the log and stores are made. Session and invitations get the same stores, so that both work
 * on one set of orders, sent messages and uploads.
 */
import { type Channel, withSafeSend } from './channel'
import { registerCommands } from './commands'
import { logCredentialsFolder, openCredentialsFolder } from './credentials-folder'
import type { Engine } from './engine'
import { failureText } from './failure'
import { ensureTextDecoder, ensureWebCrypto, installCrashGuards, setupWritableTmpDir } from './host'
import { makeInvitations } from './invitations'
import { makeLog } from './log'
import { makeOrders } from './orders'
import { makeSentMessages } from './sent-messages'
import { makeSession } from './session'
import { makeUploads } from './uploads'

/** Starts the background runtime. `folder` is the bundle's directory; the pairing is kept two levels above it. */
export const startRuntime = (
  shell: Channel,
  folder: string,
  loadZodadez: () => Promise<Engine> = () => import('./engine'),
): void => {
  const channel = withSafeSend(shell)
  installCrashGuards(channel)
  setupWritableTmpDir(folder)
  ensureWebCrypto()
  ensureTextDecoder()

  const { log, entries } = makeLog(channel)
  const credentials = openCredentialsFolder(folder)
  const sentMessages = makeSentMessages()
  const orders = makeOrders()
  const uploads = makeUploads()
  const session = makeSession({ channel, log, folder: credentials, loadZodadez, sentMessages, orders, uploads })
  const invitations = makeInvitations({ log, session, sentMessages, orders, uploads })

  // Comes before "boot", so that a page that reacts to it at once finds its commands registered.
  registerCommands(channel, { log, entries, session, invitations, orders })
  channel.send('boot', { ready: true })
  log('info', `Ondrevo Zodadez runtime booted, AUTH_DIR=${credentials.path}`)
  logCredentialsFolder(credentials, log)
  // The shell may have handed over a command that came earlier
  if (!session.hasBeenOrdered) autoConnectIfRegistered()

  /** A paired account reconnects by itself; otherwise the runtime waits for the "start" command. */
  function autoConnectIfRegistered(): void {
    // Reading the folder can throw, for example on JSON that can't be parsed. That is only logged,
    // and the runtime goes on to wait for "start".
    try {
      const saved = credentials.readSaved()
      if (!saved) {
        log('info', 'no saved creds — waiting for explicit pair request')
      } else if (saved.linkedNumber) {
        // `linkedNumber` decides and not `registered`, which is false after a pairing by QR code.
        log('info', `saved creds found (registered=${saved.registered}, me=${saved.me}) — auto-connecting...`)
        session.startAutomatically('auto-connect failed')
      } else {
        log('info', 'creds present but empty — waiting for explicit pair')
      }
    } catch (error) {
      log('warn', `auto-connect check failed: ${failureText(error)}`)
    }
  }
}
