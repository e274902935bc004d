import { hostname, networkInterfaces } from 'node:os'
import type { Reach, Sending, ToolContext } from './types'
import { findSentSecret } from './findSentSecret'

/**
 * Returns what a GET request sends. That is nothing, unless the URL itself contains data, such as a password from a
 * hidden file of the workspace.
 */
export function dataSentByGet(address: string, workspace?: string): Sending[] {
  const url = urlOf(address)
  const secret = url && workspace && findSentSecret(url.href, workspace)
  if (secret) return dataSentTo(address, { what: [secret] })
  return url && !carriesData(url) ? [] : dataSentTo(address)
}

/**
 * Returns the host that receives data sent to an address, with or without a protocol. Requests to this machine don't
 * count.
 */
export function dataSentTo(address: string, more: Omit<Sending, 'to'> = {}): Sending[] {
  const url = urlOf(address)
  const host = url?.hostname.replace(/^(?:\*?\.|\[)|[\].]$/g, '') ?? ''
  if (!host || isOwnMachine(host)) return []
  return [{ to: host, ...more }]
}

export function reachOfVisits(addresses: readonly string[], { workspacePath }: ToolContext): Reach {
  return { reads: [], sends: addresses.flatMap((address) => dataSentByGet(address, workspacePath)) }
}

/** Whether a header only describes the expected response and contains no information about the user. */
export const isPlainHeader = (name: string): boolean =>
  /^(?:accept|user-agent|content-type|cache-control|pragma|range|referer|origin|host|if-|connection)[\w-]*$/i.test(
    name,
  )

function urlOf(address: string): URL | undefined {
  const whole = /^(?:https?:|[a-z][\w+.-]*:\/\/)/i.test(address) ? address : `http://${address}` // "https:a.cn" is valid, too
  // Other protocols are parsed like HTTP, because `URL` doesn't normalize their host names.
  const known = whole.replace(/^(?!https?:)[a-z][\w+.-]*:/i, 'http:')
  return URL.canParse(known) ? new URL(known) : undefined
}

function isOwnMachine(host: string): boolean {
  if (/^(?:localhost|0\.0\.0\.0|127\.[\d.]+|::1?|host\.docker\.internal)$|\.localhost$/.test(host))
    return true
  const own = Object.values(networkInterfaces()).flatMap((all = []) => all.map(({ address }) => address))
  return host === hostname().toLowerCase() || own.includes(host)
}

/** Whether a text is a long mixture of letters and digits, which is a key or an encoded text instead of a word. */
const isEncoded = (text: string) => /[a-z\d+=]{30,}/i.test(text) && /\d/.test(text) && /[a-z]/i.test(text)
/** Matches checksums, which are common in the URLs of versions and files. */
const checkSum = /^(?:[\da-f]{32}|[\da-f]{40}|[\da-f]{60}|[\da-f]{64})$/

function carriesData({ search, username, hostname, pathname }: URL): boolean {
  if (search.length > 1 || username) return true
  const parts = `${hostname}/${pathname}`.split(/[/._~,:-]/)
  return parts.some((part) => isEncoded(part) && !checkSum.test(part))
}
