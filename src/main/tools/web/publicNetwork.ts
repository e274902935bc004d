import { lookup, type LookupAddress, type LookupOptions } from 'node:dns'
import { BlockList, isIP } from 'node:net'

const privateRanges = new BlockList()
for (const range of [
  ...['0.0.0.0/8', '10.0.0.0/8', '100.64.0.0/10', '127.0.0.0/8', '169.254.0.0/16', '172.16.0.0/12'],
  // 198.18.0.0/15 isn't blocked, because local proxies use its addresses for all host names.
  ...['192.0.0.0/24', '192.168.0.0/16', '224.0.0.0/4', '240.0.0.0/4'],
]) {
  const [start = '', bits] = range.split('/')
  privateRanges.addSubnet(start, Number(bits))
}
for (const range of ['::/127', 'fc00::/7', 'fe80::/10', 'ff00::/8', '2002::/16']) {
  const [start = '', bits] = range.split('/')
  privateRanges.addSubnet(start, Number(bits), 'ipv6')
}

export class PrivateAddressError extends Error {}

/** Whether the host in a URL is this machine or in a private network. Host names aren't resolved. */
export function isPrivateNetwork(url: string): boolean {
  if (!URL.canParse(url)) return false
  const host = new URL(url).hostname.toLowerCase().replace(/^\[|\]$|\.$/g, '')
  return host === 'localhost' || /\.local(?:host)?$/.test(host) || isPrivateAddress(host)
}

function isPrivateAddress(address: string): boolean {
  const version = isIP(address)
  // Networks with only IPv6 map IPv4 addresses to this prefix, which the block list doesn't contain.
  const plain = address.replace(/^64:ff9b::/i, '::ffff:')
  return version !== 0 && privateRanges.check(plain, version === 6 ? 'ipv6' : 'ipv4')
}

/** A DNS lookup for connections that fails if the host name resolves to a private network. */
export function lookupPublic(
  name: string,
  options: LookupOptions,
  callback: (error: Error | null, address: string | LookupAddress[], family?: number) => void,
): void {
  lookup(name, { ...options, all: true }, (error, found) => {
    const [first] = found ?? []
    if (error || !first) return callback(error ?? new Error(`找不到主机 ${name}`), [])
    if (found.some(({ address }) => isPrivateAddress(address)))
      return callback(new PrivateAddressError(`${name} 指向内网/本地地址`), [])
    if (options.all) callback(null, found)
    else callback(null, first.address, first.family)
  })
}
