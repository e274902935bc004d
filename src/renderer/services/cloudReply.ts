/** The form in which the cloud service answers JSON requests. */
export interface CloudReply {
  success: boolean
  data: unknown
  /** A text to show; empty when the service gave none. */
  error: string
}

/** Null when the body is no JSON record. */
export async function readReply(response: Response): Promise<CloudReply | null> {
  const body: unknown = await response.json().catch(() => null)
  if (typeof body !== 'object' || body === null) return null
  const { success, data, error } = body as Record<string, unknown>
  return { success: response.ok && success === true, data, error: typeof error === 'string' ? error : '' }
}

/** The reply's data, or an error with the service's own text. */
export async function readData<Data>(response: Response, fallback = '请求失败'): Promise<Data> {
  const reply = await readReply(response)
  if (!reply?.success) throw new Error(reply?.error || fallback)
  return reply.data as Data
}

export const httpFailure = (response: Response) => `请求失败（HTTP ${response.status}）`
