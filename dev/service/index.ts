import { once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { createServer, STATUS_CODES } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { WebSocketServer } from 'ws'
import type { BinaryNode } from '../../lib/WABinary'
import type { proto } from '../../ZIZidur'
import { Account, type AccountOptions, createAccounts } from './accounts'
import { HASH_LABEL, KEYS_LABEL } from './app-state/ciphers'
import { AwaitableList } from './awaitable-list'
import { issueCertificates } from './certificates'
import type { Connection } from './connection'
import type { Device } from './devices'
import { createFaults, type StanzaMatch } from './faults'
import { ConnectionClosed } from './frames'
import { createGroups, type Group, type GroupOptions } from './groups'
import { packHistory } from './history'
import { createMediaFiles } from './media-files'
import { startMediaHosts } from './media-hosts'
import { createNewsletters } from './newsletters'
import { routeMessage } from './route-message'
import { routeCall, routeReceipt } from './route-receipt'
import { createSelfSigned } from './self-signed'
import { serveClient } from './serve-client'
import type { ServiceState } from './state'
import { trustCertificate } from './trust'

export type { Account } from './accounts'
export type { Connection } from './connection'
export type { Group } from './groups'
export type { Reading } from './simulated-device'

export type Service = Awaited<ReturnType<typeof startService>>

/** Starts the loopback service, with no accounts yet. */
export async function startService({ mediaHosts = 2 } = {}) {
  const { rootKey, ...identity } = issueCertificates()
  const selfSigned = createSelfSigned()
  const distrust = trustCertificate(selfSigned.certificate)
  const folder = await mkdtemp(join(tmpdir(), 'loopback-'))
  const certificatePath = join(folder, 'certificate.pem')
  await writeFile(certificatePath, selfSigned.certificate)

  const mediaFiles = createMediaFiles()
  const state: ServiceState = {
    identity,
    wire: {},
    faults: createFaults(),
    accounts: createAccounts(),
    groups: createGroups(),
    newsletters: createNewsletters(),
    offers: new Map(),
    media: await startMediaHosts(mediaFiles.files, mediaHosts, selfSigned),
    mediaFiles,
    connections: new Set(),
    received: new AwaitableList(),
    complaints: [],
  }
  const { faults, received } = state
  const chat = await startChatServer(state)

  return {
    url: chat.url,
    /** In hex, as ZODADEZ_ROOT_KEY takes it. */
    rootKey: rootKey.toString('hex'),
    /** With these variables set, a process finds this service and trusts it. */
    environment: {
      ZODADEZ_CHAT_URL: chat.url,
      ZODADEZ_ROOT_KEY: rootKey.toString('hex'),
      ZODADEZ_MEDIA_HOST: state.media.hosts[0]?.hostname ?? '',
      ZODADEZ_APP_STATE_KEYS_LABEL: KEYS_LABEL,
      ZODADEZ_APP_STATE_HASH_LABEL: HASH_LABEL,
      NODE_EXTRA_CA_CERTS: certificatePath,
    },

    /** Adds a user, whose devices the service simulates. */
    addAccount(options: AccountOptions): Account {
      const account = new Account(options, {
        offers: state.offers,
        openMedia: mediaFiles.open,
        send: (stanza, sender) => route(stanza, sender, state),
      })
      state.accounts.add(account)
      return account
    },
    /** Adds a group; its first member has created it. */
    addGroup: (options: GroupOptions): Group => state.groups.add(options),

    /** The stanzas of that name (see `nameOf`) that clients have sent; `undefined` for each handshake message. */
    received: (name: string): (BinaryNode | undefined)[] =>
      received.all.filter(item => item.name === name).map(({ stanza }) => stanza),
    /** Waits until clients have sent `count` stanzas of that name, counted since the service started. */
    untilReceived: async (name: string, count = 1): Promise<(BinaryNode | undefined)[]> =>
      (await received.untilCount(count, item => item.name === name)).map(({ stanza }) => stanza),
    /** Protocol violations by clients. A test of a correct engine ends with none. */
    complaints: state.complaints,
    /** The latest open connection that has completed its handshake. */
    get connection(): Connection | undefined {
      return [...state.connections].at(-1)
    },

    /** How frames are split and joined on their way to clients. */
    wire: state.wire,
    /** The media hosts, each with its own injectable faults. */
    media: state.media,
    /** The uploaded files by direct path, encrypted. */
    files: mediaFiles.files,
    /** Builds the history sync notification for a chunk: inline, or with `asFile` as a reference to a media file. */
    packHistory: (history: proto.HistorySync, { asFile = false } = {}): proto.Message.ProtocolMessage =>
      packHistory(history, asFile ? mediaFiles : undefined),
    /** Rejects WebSocket upgrades with an HTTP status, until it is called without one. */
    refuseConnections: chat.refuseWith,

    // Fault injection. A fault lasts until the returned function is called, or until it has triggered `times` times.
    /** Processes the stanza but never replies; with `lost`, does not process it either. */
    silence: (which: StanzaMatch, { lost = false, times = Number.POSITIVE_INFINITY } = {}) =>
      faults.add(which, { kind: 'silence', lost }, times),
    /** Replies with an error. */
    refuse: (which: StanzaMatch, code: number, { text = 'refused', times = Number.POSITIVE_INFINITY } = {}) =>
      faults.add(which, { kind: 'refuse', code, text }, times),
    /** Drops the connection instead of replying; with `lost`, without processing the stanza. */
    cut: (which: StanzaMatch, { lost = false, times = 1 } = {}) => faults.add(which, { kind: 'cut', lost }, times),

    async stop(): Promise<void> {
      await Promise.all([chat.stop(), state.media.stop(), rm(folder, { recursive: true })])
      distrust()
    },
  }
}

/** Routes a simulated device's stanza to its recipients. */
function route(stanza: BinaryNode, sender: Device, state: ServiceState): void {
  if (stanza.tag === 'message') routeMessage(stanza, sender, state)
  if (stanza.tag === 'receipt') routeReceipt(stanza, sender, state)
  if (stanza.tag === 'call') routeCall(stanza, sender, state)
}

/** The endpoint to which clients open their WebSocket. */
async function startChatServer(state: ServiceState) {
  let refusal: number | undefined
  const webSockets = new WebSocketServer({ noServer: true })
  const server = createServer()
  server.on('upgrade', (request, socket, head) => {
    if (refusal) {
      socket.end(`HTTP/1.1 ${refusal} ${STATUS_CODES[refusal]}\r\nConnection: close\r\n\r\n`)
      return
    }
    webSockets.handleUpgrade(request, socket, head, client => {
      serveClient(client, state).catch(error => {
        if (!(error instanceof ConnectionClosed)) state.complaints.push(error)
        client.terminate()
      })
    })
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')

  return {
    url: `ws://127.0.0.1:${(server.address() as AddressInfo).port}/ws/chat`,
    refuseWith(status?: number): void {
      refusal = status
    },
    async stop(): Promise<void> {
      for (const client of webSockets.clients) client.terminate()
      server.close()
      await once(server, 'close')
    },
  }
}
