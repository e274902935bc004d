import { isSafeForSecrets } from '../../../shared/addresses'
import { isCloudAddress, serverConfig } from '../../../shared/serverConfig'

/** What came of a request to the cloud service. */
export type CloudReply =
  | { kind: 'answer'; data: unknown }
  | { kind: 'refused'; status: number; error: string | undefined; data: unknown }
  | { kind: 'unreachable'; timedOut: boolean }

interface CloudRequest {
  method?: 'GET' | 'POST' | 'DELETE'
  body?: unknown
  timeoutMs?: number
  /** Who asks: this installation with its token, the program with its client key alone, or nobody in particular. */
  as?: 'device' | 'program' | 'nobody'
}

/** A service that has just kept somebody waiting in vain is not waited for as long again. */
const IMPATIENT_MS = 60_000
const SHORT_WAIT_MS = 1500

let deviceToken = ''
let impatientUntil = 0

/** The page signs this installation in and hands over the token; anything but a text withdraws it. */
export function setCloudToken(token: unknown): void {
  deviceToken = typeof token === 'string' ? token.trim() : ''
}

export function hasCloudToken(): boolean {
  return deviceToken !== ''
}

/** What a request to this address carries to be let in by the cloud service. Nothing for any other address. */
export function cloudHeaders(url: string, taskId?: string): Record<string, string> {
  if (!isCloudAddress(url) || !isSafeForSecrets(url)) return {}
  return {
    'X-API-Key': serverConfig.EXTERNAL_API_KEY,
    ...(deviceToken && { Authorization: `Bearer ${deviceToken}` }),
    ...(taskId && { 'X-Task-Id': taskId }),
  }
}

/** One JSON request to the cloud service; never rejects. */
export async function askCloud(path: string, request: CloudRequest = {}): Promise<CloudReply> {
  const { method = 'GET', body, timeoutMs = 10_000, as = 'device' } = request
  const url = serverConfig.SERVER_URL + path
  try {
    const response = await fetch(url, {
      method,
      headers: { 'Content-Type': 'application/json', ...introduce(url, as) },
      body: body === undefined ? undefined : JSON.stringify(body),
      redirect: 'error',
      signal: AbortSignal.timeout(
        Date.now() < impatientUntil ? Math.min(timeoutMs, SHORT_WAIT_MS) : timeoutMs,
      ),
    })
    impatientUntil = 0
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
    if (timedOut) impatientUntil = Date.now() + IMPATIENT_MS
    return { kind: 'unreachable', timedOut }
  }
}

function introduce(url: string, as: CloudRequest['as']): Record<string, string> {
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
