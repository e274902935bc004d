const loopback = /^(?:localhost|[\w-]+\.localhost|127(?:\.\d+){3}|0\.0\.0\.0|\[::1?\])(?=[:/?#]|$)/i

/** What was typed as an address: a host without a scheme is one of the web, or a server on this machine. */
export function addressOf(typed: string): string {
  const text = typed.trim()
  if (!text || /^https?:\/\//i.test(text) || isOnThisMachine(text)) return text
  return `${loopback.test(text) ? 'http' : 'https'}://${text}`
}

/** The path of a web page, or of a file that one leads to. */
export const isOnThisMachine = (address: string): boolean => /^(?:\/|[a-z]:[\\/])/i.test(address)

/** Whether a server on this machine shows it. */
export const isServedHere = (address: string): boolean => loopback.test(address.replace(/^https?:\/\//i, ''))
