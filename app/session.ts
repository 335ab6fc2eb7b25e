import type { Channel } from './channel'
import type { CredentialsFolder } from './credentials-folder'
import type { Engine } from './engine'
import { failureText, stackOf } from './failure'
import type { Log } from './log'
import type { Orders } from './orders'
import { normalizePhoneNumber, userPart } from './phone-number'
import type { SentMessages } from './sent-messages'
import type { Uploads } from './uploads'
import { makeWriteGate } from './write-gate'

const PAIRING_CODE_DELAY_MS = 7000
const RESTART_DELAY_MS = 1000
const RECONNECT_DELAY_MS = 4000
/** The service may refuse a login by closing the link. A lost link looks the same, but not twice in a row. */
const CERTAIN_REFUSALS = 2

export type Status = 'disconnected' | 'connecting' | 'qr' | 'pairing-code' | 'connected' | 'logged-out'
export type Socket = ReturnType<Engine['makeWASocket']>

export interface StartOptions {
  phoneNumber?: unknown
  skipWipe?: unknown
}

export interface StartResult {
  status: Status | 'failed'
  phoneNumber?: string
  error?: string
}

export interface SessionTools {
  channel: Channel
  log: Log
  folder: CredentialsFolder
  loadZodadez: () => Promise<Engine>
  sentMessages: SentMessages
  orders: Orders
  uploads: Uploads
}

/** A socket, with the engine that has made it. */
export interface Connected {
  engine: Engine
  socket: Socket
}

/** The current socket and its pairing state. Once it is released, its connection updates are ignored. */
interface Held extends Connected {
  usePairingCode: boolean
  codeTimer?: NodeJS.Timeout
  /** The service has answered a linked device, and has not accepted its login yet. */
  awaitsLogin?: boolean
  /** The latest QR string; cleared when the socket closes. */
  qr?: string
}

/** Drives the runtime's one session: start, pairing, reconnects and stop. */
export const makeSession = ({ channel, log, folder, loadZodadez, sentMessages, orders, uploads }: SessionTools) => {
  let currentStatus: Status = 'disconnected'
  let connectedNumber: string | undefined
  let held: Held | undefined
  let pendingStart: NodeJS.Timeout | undefined
  /** The last socket closed because nobody answered it. */
  let wasUnreachable = false
  /** How many logins in a row the service has refused, as far as can be told. */
  let refusals = 0
  /** A generation counter, bumped by each start and stop. A start checks it after awaiting, so the latest call wins. */
  let turn = 0
  /** A promise chain that serialises work on the folder, and the socket shutdowns that must precede it. */
  let folderWork: Promise<unknown> = Promise.resolve()
  const gate = makeWriteGate()

  const update = (state: Status | 'failed', fields: Record<string, unknown> = {}) =>
    channel.send('connection-update', { state, ...fields })

  const onceFolderIsFree = <T>(work: () => Promise<T>): Promise<T> => {
    const done = folderWork.then(work)
    folderWork = done.catch(() => undefined)
    return done
  }

  /** Releases the socket, so that its close event is ignored, and returns it for the caller to end. */
  const letGo = (): Socket | undefined => {
    const socket = held?.socket
    clearTimeout(held?.codeTimer)
    held = undefined
    return socket
  }

  const endQuietly = async (socket: Socket, reason: string) => {
    try {
      await socket.end(new Error(reason))
    } catch {
      // The socket is released either way.
    }
  }

  const wipe = async () => {
    sentMessages.clear()
    orders.clear()
    uploads.clear()
    await gate.close()
    await folder.wipe()
    refusals = 0
  }

  const scheduleStart = (delay: number, failureLabel: string) => {
    pendingStart = setTimeout(startAutomatically, delay, failureLabel)
  }

  /** A start without a command retries by itself: one transient error must not leave the phone offline. */
  const startAutomatically = (failureLabel: string): void => {
    const retry = () => scheduleStart(RECONNECT_DELAY_MS, 'auto-reconnect failed')
    startSession({ skipWipe: true }, retry).catch(error => log('error', `${failureLabel}: ${failureText(error)}`))
  }

  /** `onFailure` is not called when a later start or a stop has superseded this one. */
  const startSession = async (options: StartOptions = {}, onFailure?: () => void): Promise<StartResult> => {
    log('info', `starting Zodadez session, opts=${JSON.stringify(options)}`)
    if (held && currentStatus === 'connected') return { status: currentStatus, phoneNumber: connectedNumber }

    const own = ++turn
    const superseded = () => own !== turn
    const old = letGo()
    if (old) onceFolderIsFree(() => endQuietly(old, 'restart'))
    clearTimeout(pendingStart)
    currentStatus = 'connecting'
    update('connecting')

    try {
      const engine = await loadZodadez()
      const digits = normalizePhoneNumber(options.phoneNumber ?? '').replace(/\D/g, '')
      const auth = await onceFolderIsFree(async () => {
        if (superseded()) return undefined
        await prepareFolder(digits, Boolean(options.skipWipe))
        return gate.guard(await engine.useMultiFileAuthState(folder.path))
      })
      await engine.orderAddresses(wasUnreachable)
      const { version } = await engine.fetchLatestZodadezVersion()
      if (!auth || superseded()) return { status: currentStatus }

      const { creds } = auth.state
      const usePairingCode = digits !== '' && !creds.account
      const socket = engine.makeWASocket({
        auth: auth.state,
        version,
        logger: engine.makeEngineLogger(),
        printQRInTerminal: false,
        browser: engine.Browsers.ubuntu('Ondrevo RIZA'),
        markOnlineOnConnect: false,
        syncFullHistory: false,
        mobile: false,
        getMessage: sentMessages.getMessage,
      })
      const session: Held = { engine, socket, usePairingCode }
      held = session
      if (usePairingCode) {
        log('info', `pairing code mode for phone: ${digits}`)
        session.codeTimer = setTimeout(() => requestPairingCode(session, digits), PAIRING_CODE_DELAY_MS)
      }
      socket.ws.once('frame', () => {
        session.awaitsLogin = Boolean(creds.account)
      })
      socket.ws.once('CB:success', () => {
        session.awaitsLogin = false
        refusals = 0
      })
      orders.listenTo(socket, engine)
      socket.ev.on('creds.update', () =>
        // The engine would log it to standard error, which the web application does not see
        auth.saveCreds().catch(error => log('error', `saving the credentials failed: ${failureText(error)}`)),
      )
      socket.ev.on('connection.update', change => onConnectionUpdate(session, change))
      return { status: currentStatus }
    } catch (error) {
      log('error', `startSession failed: ${failureText(error)}`, stackOf(error))
      if (superseded()) return { status: currentStatus }
      onFailure?.()
      return { status: 'failed', error: failureText(error) }
    }
  }

  /**
   * A new pairing needs an empty folder. A phone number asks for one, unless it is that of the account that is linked
   * and has not been refused.
   */
  const prepareFolder = async (digits: string, skipWipe: boolean) => {
    const linkedNumber = await readLinkedNumber()
    if (skipWipe) {
      log('info', 'skipWipe=true (auto-restart after pairing), preserving creds')
      return
    }
    if (linkedNumber && (!digits || (isSameNumber(digits, linkedNumber) && refusals < CERTAIN_REFUSALS))) return
    try {
      await wipe()
      const flags = `hasValidCreds=${Boolean(linkedNumber)}, phoneMode=${digits !== ''}`
      log('info', `wiped AUTH_DIR for fresh session (${flags})`)
    } catch (error) {
      log('warn', `failed to wipe AUTH_DIR: ${failureText(error)}`)
      // The session would be the old account's, and guests would be invited from it
      if (await readLinkedNumber()) throw error
    }
  }

  const requestPairingCode = async (session: Held, digits: string) => {
    const { creds } = session.socket.authState
    if (held !== session || creds.registered || creds.account) {
      log('warn', 'cant request code - sock missing or already registered')
      return
    }
    log('info', 'requesting pairing code now...')
    try {
      const pairingCode = await session.socket.requestPairingCode(digits)
      log('info', 'pairing code received')
      if (held !== session) return
      currentStatus = 'pairing-code'
      update('pairing-code', { pairingCode, phoneNumber: digits })
    } catch (error) {
      log('error', `requestPairingCode failed: ${failureText(error)}`)
      if (held === session) update('failed', { error: `בקשת קוד צימוד נכשלה: ${failureText(error)}` })
    }
  }

  const onConnectionUpdate = async (
    session: Held,
    { qr, connection, lastDisconnect }: { qr?: string; connection?: string; lastDisconnect?: { error?: Error } },
  ) => {
    if (held !== session) return
    if (qr && !session.usePairingCode) await showQR(session, qr)
    if (held !== session) return
    if (connection === 'open') onOpen(session)
    if (connection === 'close') await onClose(session, lastDisconnect?.error)
  }

  const showQR = async (session: Held, qr: string) => {
    session.qr = qr
    try {
      const qrDataUrl = await session.engine.renderQR(qr)
      if (held !== session || session.qr !== qr) return
      currentStatus = 'qr'
      update('qr', { qrDataUrl })
    } catch (error) {
      log('error', `QR encode failed: ${failureText(error)}`)
    }
  }

  const onOpen = (session: Held) => {
    currentStatus = 'connected'
    connectedNumber = userPart(session.socket.user?.id ?? '')
    update('connected', { phoneNumber: connectedNumber })
    channel.send('ready', { phoneNumber: connectedNumber })
  }

  const onClose = async (session: Held, error: Error | undefined) => {
    session.qr = undefined
    const { statusCodeOf, DisconnectReason } = session.engine
    const code = statusCodeOf(error)
    wasUnreachable = currentStatus === 'connecting' && code === DisconnectReason.timedOut
    const reason = error ? { error: error.message } : {}

    if (code === DisconnectReason.restartRequired) {
      log('info', 'restart required (post-pairing handshake) - reconnecting with saved creds...')
      update('connecting', { info: 'completing pairing' })
      letGo()
      scheduleStart(RESTART_DELAY_MS, 'restart-reconnect failed')
      return
    }
    if (code === DisconnectReason.loggedOut) {
      refusals = CERTAIN_REFUSALS
      currentStatus = 'logged-out'
      update('logged-out', reason)
      // The service may send a transient 401 while a pairing completes, so only an explicit logout wipes the folder.
      log('warn', 'WhatsApp returned logged-out — keeping creds for retry, user can manually re-pair if needed')
      return
    }
    const isRefusal = session.awaitsLogin && code !== DisconnectReason.timedOut && !hasRejectedHandshake(code, error)
    refusals = isRefusal ? refusals + 1 : 0
    currentStatus = 'disconnected'
    update('disconnected', reason)
    if (!(await canResume()) || held !== session) return
    log('info', `transient disconnect (code=${code}), auto-reconnecting in 4s...`)
    letGo()
    scheduleStart(RECONNECT_DELAY_MS, 'auto-reconnect failed')
  }

  /** Waits for pending writes first: the credentials of a fresh pairing may not be on disk yet. */
  const readLinkedNumber = async () => {
    await gate.settled()
    return folder.linkedNumber()
  }

  /** A read error may be transient, so it does not prevent the reconnect: the next start checks again. */
  const canResume = () => readLinkedNumber().then(Boolean, () => true)

  const stopSession = async (logout: boolean): Promise<{ ok: true }> => {
    turn++
    clearTimeout(pendingStart)
    const socket = letGo()
    currentStatus = 'disconnected'
    const ended = socket && (logout ? logOut(socket) : endQuietly(socket, 'manual stop'))
    await onceFolderIsFree(async () => {
      await ended
      if (!logout) return
      try {
        await wipe()
        log('info', 'AUTH_DIR wiped (user requested logout)')
      } catch (error) {
        log('warn', `failed to wipe AUTH_DIR on logout: ${failureText(error)}`)
      }
    })
    return { ok: true }
  }

  const logOut = async (socket: Socket) => {
    try {
      await socket.logout()
    } catch {
      await endQuietly(socket, 'manual stop')
    }
  }

  return {
    startSession,
    startAutomatically,
    stopSession,
    /** A start or a stop has come already. */
    get hasBeenOrdered() {
      return turn > 0
    },
    get currentStatus() {
      return currentStatus
    },
    get connectedNumber() {
      return connectedNumber
    },
    /** While the session is open. */
    get connected(): Connected | undefined {
      return currentStatus === 'connected' ? held : undefined
    },
  }
}

/** A host may type their number without the country code, or with an international prefix other than 00. */
const isSameNumber = (typed: string, linked: string) => typed.slice(-8) === linked.slice(-8)

/**
 * Whether this device has rejected the service's handshake, as with a wrong root key: the pairing is in order then.
 * When the service refuses a login with 400, the error carries `data`. With a damaged pairing the handshake breaks off
 * with another error, and counts as refused.
 */
const hasRejectedHandshake = (code: number | undefined, error: (Error & { data?: unknown }) | undefined): boolean =>
  code === 400 && !error?.data

export type Session = ReturnType<typeof makeSession>
