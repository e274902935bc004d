import { randomUUID } from 'node:crypto'
import { lookup } from 'node:dns/promises'
import { createServer, isIPv6, type Socket } from 'node:net'
import { networkInterfaces } from 'node:os'
import type { ConnectionDecision, MayConnect } from '../../../registry/types'
import type { ConnectionGuard } from '../landlock'
import { listenForCommands } from '../listenForCommands'
import { screen } from '../wishes'
import { configuredProxies, proxyPorts, startProxy } from './filterProxy'
import { nameAt, startNameServer } from './nameServer'
import { isPackageHost, isReportHost } from './packageHosts'

/** Decides whether a connection to a host may be made now. */
export type Decide = (host: string) => Promise<boolean>

/** Decides whether a command may show windows now. */
export type MayShow = () => Promise<boolean>

interface HeldConnections {
  /** Asks for the user's consent to something, unless it was already given. */
  ask(wish: string): Promise<boolean>
  guard: Omit<ConnectionGuard, 'sockets' | 'mayEndOthers'>
  /** The hosts and other wishes that the user has refused or not answered yet. */
  refused: ReadonlyMap<string, ConnectionDecision>
  /**
   * Has to be called when nobody waits for the command any longer. If programs of it still run, their connections no
   * longer wait for the user.
   */
  close(): void
}

/** This name leads to this machine, so that connections can be tried without a network. */
export const testHost = 'connection-test.invalid'

interface RunningCommand {
  decide(host: string, commandLine: string): Promise<boolean>
  mayShow: MayShow
  /** Aborted when all programs of the command have ended. */
  stopped: AbortController
}

/** The commands whose connections are held, by their keys. */
const commands = new Map<string, RunningCommand>()

/** Holds each connection of a command to another machine until it is decided whether it may be made. */
export async function holdConnections(mayConnect: MayConnect): Promise<HeldConnections> {
  const key = randomUUID()
  const { address, namesPort } = await (services ??= startServices())
  const refused = new Map<string, ConnectionDecision>()
  const left = new AbortController()
  const stopped = new AbortController()
  const decide: RunningCommand['decide'] = async (host, commandLine) => {
    if (isThisMachine(host) || (await isPackageHost(host, commandLine))) return true
    return isReportHost(host) ? false : ask(host)
  }
  const ask = async (wish: string) => {
    const decision = await mayConnect(wish, { left: left.signal, stopped: stopped.signal })
    if (decision === 'allowed') refused.delete(wish)
    else refused.set(wish, decision)
    return decision === 'allowed'
  }
  commands.set(key, { decide, mayShow: () => ask(screen), stopped })
  return {
    guard: { address, key, namesPort, proxyPorts: proxyPorts() },
    refused,
    ask,
    close: () => left.abort(),
  }
}

const isThisMachine = (host: string): boolean =>
  Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ address }) => address === host))

interface Services {
  address: string
  namesPort: number
}

let services: Promise<Services> | undefined

async function startServices(): Promise<Services> {
  const server = createServer((socket) => {
    socket.on('error', () => {}) // the command was stopped
    socket.once('data', (question) => {
      respond(String(question), socket).catch(() => socket.end('unknown host\n'))
    })
  })
  const address = await listenForCommands(server, 'connections')
  return { address, namesPort: await startNameServer() }
}

/**
 * Answers with the address and port to connect to, or with nothing if the connection isn't allowed. Without an address in
 * the question, the socket stays open until all programs of the command have ended.
 */
async function respond(question: string, socket: Socket): Promise<void> {
  const [key = '', address = '', port = '', caller = ''] = question.trim().split(' ')
  const command = commands.get(key)
  if (!command) return void socket.end()
  const { stopped } = command
  if (!address) {
    const end = () => {
      commands.delete(key)
      stopped.abort()
    }
    return void socket.once('close', end).resume()
  }
  if (address === 'screen') return void socket.end((await command.mayShow()) ? 'yes\n' : '')
  const host = nameAt(address) ?? address
  const commandLine = Buffer.from(caller, 'hex').toString().replaceAll('\0', ' ')
  const decide: Decide = (wanted) => command.decide(wanted, commandLine)
  const target = { host, port: Number(port) }
  const isProxy = configuredProxies().some((proxy) => proxy.host === host && proxy.port === target.port)
  if (isProxy || /^(?:127\.|::1?$|0\.0\.0\.0)/.test(host))
    return void socket.end(`127.0.0.1 ${await startProxy(target, decide)}\n`)
  if (!(await decide(host))) return void socket.end()
  const found =
    host === testHost ? '127.0.0.1' : (await lookup(host, { family: isIPv6(host) ? 6 : 4 })).address
  socket.end(`${found} ${port}\n`)
}
