import { lookup } from 'node:dns/promises'
import { modelServices } from '../../../shared/models/services'
import { causeOf } from '../../../shared/result'
import { codeOf, networkProblem, ProxyError } from '../../base/text/networkProblem'
import { ModelError, refusedAnswer } from './ModelError'

/**
 * Sends a request to a model service. Throws a `ModelError` that begins with the service's name if there is no valid
 * answer.
 */
export async function fetchAnswer(service: string, url: string, request: RequestInit): Promise<Response> {
  const response = await fetch(url, {
    ...request,
    // A redirect could send the key to another origin, and would turn a POST into a GET.
    redirect: 'manual',
  }).catch(async (error: unknown) => {
    const reason = causeOf(error)
    if (reason instanceof ProxyError)
      throw new ModelError('proxy', `${service}: ${reason.message}`, { detail: reason.message })
    const found = codeOf(reason)
    const cause = found === 'ENOTFOUND' && !(await findsNames()) ? 'EAI_AGAIN' : found
    const wasReached = cause === 'UND_ERR_SOCKET' || cause === 'ECONNRESET'
    throw new ModelError(
      cause === 'TimeoutError' ? 'timeout' : wasReached ? 'broken' : 'unreachable',
      `${service}: 网络连接失败（${cause}）：${url}`,
      { detail: networkProblem(cause) },
    )
  })
  if (response.status >= 300 && response.status < 400) {
    const target = response.headers.get('location') ?? '别处'
    const detail = `地址已转到 ${target}，请在设置里直接填写新地址`
    throw new ModelError('refused', `${service}: ${detail}`, { detail })
  }
  if (!response.ok) {
    const reason = await response.text().catch(() => '') // the status is enough if the connection breaks
    throw refusedAnswer(service, response.status, reason, response.headers)
  }
  if (response.headers.get('content-type')?.includes('text/html'))
    throw new ModelError('unreachable', `${service}: 这个地址是一个网页，不是模型服务：${url}`, {
      status: response.status,
      detail: '这个地址是一个网页，不是模型服务',
    })
  return response
}

/** Whether any known host name can be resolved. If not, the network is down, and the name isn't misspelled. */
function findsNames(): Promise<boolean> {
  const lookups = modelServices.slice(0, 3).map(({ baseUrl }) => lookup(new URL(baseUrl).hostname))
  return Promise.any(lookups).then(
    () => true,
    () => false,
  )
}
