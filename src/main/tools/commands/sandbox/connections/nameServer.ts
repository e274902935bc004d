import { createSocket } from 'node:dgram'
import { once } from 'node:events'

/*
 * Commands in the sandbox can't send anything to the network's name servers, because a name can contain data. This
 * server answers each name with an address that belongs to no machine. When a command connects to that address, the
 * name shows which host it means, and only after the connection was allowed is the name looked up.
 */

/** The host names that have an address, in the order of their addresses. */
const names: string[] = []
const numbers = new Map<string, number>()

/** These addresses are reserved for tests of network devices. */
const start = [198, 19]
const maxNames = 65_536

/** Returns the host name for an address from this server. */
export function nameAt(address: string): string | undefined {
  const [first, second, high = 0, low = 0] = address.split('.').map(Number)
  return first === start[0] && second === start[1] ? names[high * 256 + low] : undefined
}

function addressOf(name: string): number[] {
  if (/(?:^|\.)localhost$/.test(name)) return [127, 0, 0, 1]
  let number = numbers.get(name)
  if (number === undefined) {
    number = numbers.size % maxNames
    numbers.delete(names[number] ?? '')
    names[number] = name
    numbers.set(name, number)
  }
  return [...start, number >> 8, number & 255]
}

/** Returns the response to a DNS query. Only IPv4 addresses exist; all other questions have an empty answer. */
export function responseTo(query: Buffer): Buffer | undefined {
  const labels: string[] = []
  let at = 12
  while (query[at]) {
    labels.push(query.toString('latin1', at + 1, at + 1 + query[at]!))
    at += 1 + query[at]!
  }
  const end = at + 5
  if (query.length < end) return undefined
  const isAddress = query.readUInt16BE(at + 1) === 1
  const answer = [0xc0, 12, 0, 1, 0, 1, 0, 0, 0, 60, 0, 4, ...addressOf(labels.join('.').toLowerCase())]
  return Buffer.concat([
    query.subarray(0, 2),
    Buffer.from([0x81, 0x80, 0, 1, 0, Number(isAddress), 0, 0, 0, 0]),
    query.subarray(12, end),
    Buffer.from(isAddress ? answer : []),
  ])
}

/** Starts the server and returns its port. */
export async function startNameServer(): Promise<number> {
  const server = createSocket('udp4').unref()
  server.on('error', () => {}) // a command that has ended can't receive its answer
  server.on('message', (query, { port, address }) => {
    const response = responseTo(query)
    if (response) server.send(response, port, address)
  })
  await once(server.bind(0, '127.0.0.1'), 'listening')
  return server.address().port
}
