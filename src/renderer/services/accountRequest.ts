/*
 * Sends an authorized request and turns both refusals and thrown errors into a result object, so
 * callers check `success`.
 */
import { failure, type Failure } from '../../shared/result'
import { authorizedFetch, type PlainRequest } from './serverApi'
import { httpFailure, readReply } from './cloudReply'

/** Sends a JSON request with the device account's token. Returns failures instead of rejecting. */
export async function accountRequest<Data>(
  url: string,
  init: PlainRequest = {},
): Promise<{ success: true; data: Data } | Failure> {
  try {
    // The caller's headers come last and can replace the content type.
    const headers = { 'Content-Type': 'application/json', ...init.headers }
    const response = await authorizedFetch(url, { ...init, headers })
    const reply = await readReply(response)
    if (reply?.success) return { success: true, data: reply.data as Data }
    // A body that isn't JSON gives a null reply, so the HTTP status becomes the message.
    return { success: false, error: reply?.error || httpFailure(response) }
  } catch (error) {
    return failure(error, '网络错误，请检查本地服务是否已启动')
  }
}
