import * as http from 'node:http'
import * as https from 'node:https'

interface Page {
  status: number
  /** The body, up to the requested length. */
  body: string
}

interface PageRequest {
  timeoutMs: number
  /** The maximum number of characters to read. */
  maxLength?: number
}

/**
 * Sends a GET request to a server on this machine or in the local network. Returns undefined if there is no response
 * in time.
 */
export async function fetchPage(address: string, request: PageRequest): Promise<Page | undefined> {
  if (!URL.canParse(address)) return undefined
  const url = new URL(address)
  // Some servers listen only on the IPv4 or only on the IPv6 loopback address.
  const hosts = url.hostname === 'localhost' ? ['127.0.0.1', '::1'] : [url.hostname.replace(/^\[|\]$/g, '')]
  try {
    return await Promise.any(hosts.map((host) => fetchFrom(host, url, request)))
  } catch {
    return undefined
  }
}

export async function portAnswers(port: number): Promise<boolean> {
  return (await fetchPage(`http://localhost:${port}/`, { timeoutMs: 700, maxLength: 0 })) !== undefined
}

/** Returns the HTTP status of a URL, or 0 without a response. */
export async function probeHttpStatus(url: string, timeoutMs: number): Promise<number> {
  return (await fetchPage(url, { timeoutMs, maxLength: 0 }))?.status ?? 0
}

function fetchFrom(host: string, url: URL, { timeoutMs, maxLength = Infinity }: PageRequest): Promise<Page> {
  const client = url.protocol === 'https:' ? https : http
  const options = {
    host,
    port: url.port || (url.protocol === 'https:' ? 443 : 80),
    path: url.pathname,
    headers: { host: url.host, 'user-agent': 'quorvel-health-check' },
    signal: AbortSignal.timeout(timeoutMs),
    agent: false as const,
    // Development servers use self-signed certificates.
    rejectUnauthorized: !isLoopback(host),
  }
  return new Promise((resolve, reject) => {
    const request = client.get(options, (response) => {
      let body = ''
      const finish = () => {
        resolve({ status: response.statusCode ?? 0, body })
        request.destroy()
      }
      if (maxLength === 0) return finish()
      response.setEncoding('utf8').on('data', (text: string) => {
        body += text
        if (body.length > maxLength) finish()
      })
      response.on('end', finish).on('error', reject)
    })
    request.on('error', reject)
  })
}

function isLoopback(host: string): boolean {
  return host === '::1' || host.startsWith('127.')
}
