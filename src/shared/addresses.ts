/** Whether a web address lies on this machine. */
export function isLoopbackAddress(url: string): boolean {
  const { hostname } = new URL(url)
  return hostname === 'localhost' || hostname === '[::1]' || /^127\.\d+\.\d+\.\d+$/.test(hostname)
}

/** Whether what is sent there stays unread on its way. */
export function keepsSecrets(url: string): boolean {
  return new URL(url).protocol === 'https:' || isLoopbackAddress(url)
}
