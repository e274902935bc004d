const loopback = /^(?:localhost|[\w-]+\.localhost|127(?:\.\d+){3}|0\.0\.0\.0|\[::1?\])(?=[:/?#]|$)/i

/** Completes a typed address. Without a scheme, it is a server on this machine or a host on the web. */
export function addressOf(typed: string): string {
  const text = typed.trim()
  if (!text || /^https?:\/\//i.test(text) || isOnThisMachine(text)) return text
  return `${loopback.test(text) ? 'http' : 'https'}://${text}`
}

/** Returns whether the address is the path of a local file. */
export const isOnThisMachine = (address: string): boolean => /^(?:\/|[a-z]:[\\/])/i.test(address)

/** Returns whether the address belongs to a server on this machine. */
export const isServedHere = (address: string): boolean => loopback.test(address.replace(/^https?:\/\//i, ''))
