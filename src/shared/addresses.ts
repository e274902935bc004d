/** Returns whether a web address points to this machine. */
export function isLoopbackAddress(url: string): boolean {
  const { hostname } = new URL(url)
  return hostname === 'localhost' || hostname === '[::1]' || /^127\.\d+\.\d+\.\d+$/.test(hostname)
}

/** Returns whether secrets can be sent to this address: the connection is encrypted or stays on this machine. */
export function isSafeForSecrets(url: string): boolean {
  return new URL(url).protocol === 'https:' || isLoopbackAddress(url)
}

/** Whether two addresses lead to the same server. False if one isn't a valid address. */
export function sameOrigin(one: string, other: string): boolean {
  return URL.canParse(one) && URL.canParse(other) && new URL(one).origin === new URL(other).origin
}
