/** The cloud service's response to a JSON request. */
export interface CloudReply {
  success: boolean
  data: unknown
  /** A message for the user; "" if the service sent none. */
  error: string
}

/** Returns null if the body isn't a JSON object. */
export async function readReply(response: Response): Promise<CloudReply | null> {
  const body: unknown = await response.json().catch(() => null)
  if (typeof body !== 'object' || body === null) return null
  const { success, data, error } = body as Record<string, unknown>
  return { success: response.ok && success === true, data, error: typeof error === 'string' ? error : '' }
}

/** Returns the response's data, or throws an error with the service's message. */
export async function readData<Data>(response: Response, fallback = '请求失败'): Promise<Data> {
  const reply = await readReply(response)
  if (!reply?.success) throw new Error(reply?.error || fallback)
  return reply.data as Data
}

export const httpFailure = (response: Response) => `请求失败（HTTP ${response.status}）`
