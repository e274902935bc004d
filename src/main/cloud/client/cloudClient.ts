import { isSafeForSecrets } from '../../../shared/addresses'
import { isCloudAddress, serverConfig } from '../../../shared/serverConfig'

/** The result of a request to the cloud service. */
export type CloudReply =
  | { kind: 'answer'; data: unknown }
  | { kind: 'refused'; status: number; error: string | undefined; data: unknown }
  | { kind: 'unreachable'; timedOut: boolean }

interface CloudRequest {
  method?: 'GET' | 'POST' | 'DELETE'
  body?: unknown
  timeoutMs?: number
  /** The credentials to send: this installation's token and the client key, only the client key, or none. */
  as?: 'device' | 'program' | 'nobody'
}

/** After a timeout, further requests use a shorter time limit for a while. */
const SHORT_TIMEOUT_PERIOD_MS = 60_000
const SHORT_TIMEOUT_MS = 1500

let deviceToken = ''
let shortTimeoutUntil = 0

/** Sets this installation's token, which the page gets by signing in. Any other value than a text removes it. */
export function setCloudToken(token: unknown): void {
  deviceToken = typeof token === 'string' ? token.trim() : ''
}

export function hasCloudToken(): boolean {
  return deviceToken !== ''
}

/** Returns the headers that authenticate a request to the cloud service. Returns none for other URLs. */
export function cloudHeaders(url: string, taskId?: string): Record<string, string> {
  if (!isCloudAddress(url) || !isSafeForSecrets(url)) return {}
  return {
    'X-API-Key': serverConfig.EXTERNAL_API_KEY,
    ...(deviceToken && { Authorization: `Bearer ${deviceToken}` }),
    ...(taskId && { 'X-Task-Id': taskId }),
  }
}

/** Sends a JSON request to the cloud service. Never rejects. */
export async function askCloud(path: string, request: CloudRequest = {}): Promise<CloudReply> {
  const { method = 'GET', body, timeoutMs = 10_000, as = 'device' } = request
  const url = serverConfig.SERVER_URL + path
  try {
    const response = await fetch(url, {
      method,
      headers: { 'Content-Type': 'application/json', ...credentialHeaders(url, as) },
      body: body === undefined ? undefined : JSON.stringify(body),
      redirect: 'error',
      signal: AbortSignal.timeout(
        Date.now() < shortTimeoutUntil ? Math.min(timeoutMs, SHORT_TIMEOUT_MS) : timeoutMs,
      ),
    })
    shortTimeoutUntil = 0
    const { success, data, error } = readEnvelope(await response.text())
    if (response.ok && success === true) return { kind: 'answer', data }
    return {
      kind: 'refused',
      status: response.status,
      error: typeof error === 'string' && error ? error : undefined,
      data,
    }
  } catch (error) {
    const timedOut = error instanceof Error && error.name === 'TimeoutError'
    if (timedOut) shortTimeoutUntil = Date.now() + SHORT_TIMEOUT_PERIOD_MS
    return { kind: 'unreachable', timedOut }
  }
}

function credentialHeaders(url: string, as: CloudRequest['as']): Record<string, string> {
  if (as === 'nobody') return {}
  const { Authorization, ...program } = cloudHeaders(url)
  return as === 'device' && Authorization ? { ...program, Authorization } : program
}

function readEnvelope(text: string): { success?: unknown; data?: unknown; error?: unknown } {
  try {
    return (JSON.parse(text) as object | null) ?? {}
  } catch {
    return {}
  }
}
