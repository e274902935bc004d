import { hostname, networkInterfaces } from 'node:os'
import type { Reach, Sending } from '../registry/types'

/** A request that only fetches what stands at an address sends nothing, unless the address itself carries data. */
export function sentByVisit(address: string): Sending[] {
  const url = urlOf(address)
  return url && !carriesData(url) ? [] : sentTo(address)
}

/** The host of an address, with or without a protocol. Nothing goes out to this machine. */
export function sentTo(address: string, more: Omit<Sending, 'to'> = {}): Sending[] {
  const url = urlOf(address)
  const host = url?.hostname.replace(/^\[|\]$|\.$/g, '') ?? ''
  if (!host || isOwnMachine(host)) return []
  return [{ to: host, ...more }]
}

export function reachOfVisits(addresses: readonly string[]): Reach {
  return { reads: [], sends: addresses.flatMap(sentByVisit) }
}

/** Whether a header only says how an answer is wanted, and nothing of whoever asks. */
export const isPlainHeader = (name: string): boolean =>
  /^(?:accept|user-agent|content-type|cache-control|pragma|range|referer|origin|host|if-|connection)[\w-]*$/i.test(
    name,
  )

function urlOf(address: string): URL | undefined {
  const whole = /^[a-z][\w+.-]*:\/\//i.test(address) ? address : `http://${address}`
  // Other protocols have no host that is checked and written in one way.
  const known = whole.replace(/^(?!https?:)[a-z][\w+.-]*:/i, 'http:')
  return URL.canParse(known) ? new URL(known) : undefined
}

function isOwnMachine(host: string): boolean {
  if (/^(?:localhost|0\.0\.0\.0|127\.[\d.]+|::1?|host\.docker\.internal)$|\.localhost$/.test(host))
    return true
  const own = Object.values(networkInterfaces()).flatMap((all = []) => all.map(({ address }) => address))
  return host === hostname().toLowerCase() || own.includes(host)
}

/** Such a long mixture of letters and digits is no word of an address: a key, or a text in another encoding. */
const encoded = /(?=[^\s]*\d)(?=[^\s]*[a-z])[a-z\d+=]{30,}/i
/** Versions and files are often named by their check sum. */
const checkSum = /^(?:[\da-f]{32}|[\da-f]{40}|[\da-f]{60}|[\da-f]{64})$/

function carriesData({ search, username, hostname, pathname }: URL): boolean {
  if (search.length > 1 || username) return true
  const parts = `${hostname}/${pathname}`.split(/[/._~,:-]/)
  return parts.some((part) => encoded.test(part) && !checkSum.test(part))
}
