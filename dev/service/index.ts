import { once } from 'node:events'
import { createServer, STATUS_CODES } from 'node:http'
import type { AddressInfo } from 'node:net'
import { WebSocketServer } from 'ws'
import type { BinaryNode } from '../../lib/WABinary'
import { Account, type AccountOptions, createAccounts } from './accounts'
import { Arrivals } from './arrivals'
import { issueCertificates } from './certificates'
import type { Connection } from './connection'
import { createFaults, type Which } from './faults'
import { LinkEnded, type Wire } from './frames'
import { serveClient } from './serve-client'
import type { World } from './world'

export type { Account } from './accounts'
export type { Connection } from './connection'

interface FaultOptions {
  /** How often it strikes. */
  times?: number
}

export type Service = Awaited<ReturnType<typeof startService>>

/** Starts the messaging service on this machine, with nobody on it. */
export async function startService() {
  const { rootKey, ...identity } = issueCertificates()
  const faults = createFaults()
  const world: World = {
    identity,
    wire: {},
    faults,
    accounts: createAccounts(),
    offers: new Map(),
    connections: new Set(),
    received: new Arrivals(),
    complaints: [],
  }

  let refusedWith: number | undefined
  const webSockets = new WebSocketServer({ noServer: true })
  const server = createServer()
  server.on('upgrade', (request, socket, head) => {
    if (refusedWith) {
      socket.end(`HTTP/1.1 ${refusedWith} ${STATUS_CODES[refusedWith]}\r\nConnection: close\r\n\r\n`)
      return
    }
    webSockets.handleUpgrade(request, socket, head, client => {
      serveClient(client, world).catch(error => {
        if (!(error instanceof LinkEnded)) world.complaints.push(error)
        client.terminate()
      })
    })
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}/ws/chat`

  return {
    url,
    /** The settings with which an engine finds this service and trusts it. */
    environment: { ZODADEZ_CHAT_URL: url, ZODADEZ_ROOT_KEY: rootKey.toString('hex') },
    rootKey: rootKey.toString('hex'),

    /** Adds a person with a phone. The service plays their devices. */
    addAccount(options: AccountOptions): Account {
      const account = new Account(options, world.offers)
      world.accounts.add(account)
      return account
    },

    /** The latest client that is connected and past its handshake. */
    get connection(): Connection | undefined {
      return [...world.connections].at(-1)
    },
    /** What clients have sent, by name. */
    received: (name: string): (BinaryNode | undefined)[] =>
      world.received.all.filter(item => item.name === name).map(({ stanza }) => stanza),
    /** Waits until clients have sent so many of that name since the start. */
    hasReceived: async (name: string, count = 1): Promise<(BinaryNode | undefined)[]> =>
      (await world.received.reach(count, item => item.name === name)).map(({ stanza }) => stanza),
    complaints: world.complaints,

    /** How frames are split and joined on their way to clients. */
    wire: world.wire as Wire,
    /** Refuses connections with an HTTP status, until called without one. */
    refuseConnections(status?: number): void {
      refusedWith = status
    },
    // Faults hold until the returned function is called or they have struck often enough.
    /** Lets it come and does nothing about it. */
    silence: (which: Which, { times = Number.POSITIVE_INFINITY }: FaultOptions = {}) =>
      faults.add(which, { kind: 'silence' }, times),
    /** Answers with an error. */
    refuse: (which: Which, code: number, { text = 'refused', times = Number.POSITIVE_INFINITY } = {}) =>
      faults.add(which, { kind: 'refuse', code, text }, times),
    /** Breaks the link once it has arrived, before the answer; `lost` breaks it before it arrives. */
    cut: (which: Which, { times = 1, lost = false } = {}) => faults.add(which, { kind: 'cut', lost }, times),

    async stop(): Promise<void> {
      for (const client of webSockets.clients) client.terminate()
      server.close()
      await once(server, 'close')
    },
  }
}
