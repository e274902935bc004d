import { lookup } from 'node:dns/promises'
import { modelServices } from '../../../shared/models/services'
import { causeOf } from '../../../shared/result'
import { ModelError, refusedAnswer } from './ModelError'

/** What stands behind a connection that didn't come about, in words that say what to look at. */
const causes: [RegExp, string][] = [
  [/^ENOTFOUND$/, '找不到这个地址，请检查拼写'],
  [/^EAI_AGAIN$/, '网络不通，查不到这个地址'],
  [/^ECONNREFUSED$/, '那里没有服务在运行，请先启动它，或检查端口'],
  [/^(?:ENETUNREACH|EHOSTUNREACH|ENETDOWN)$/, '网络不通'],
  [/^(?:ETIMEDOUT|UND_ERR_CONNECT_TIMEOUT)$/, '连接没有回应，请检查网络；有些服务要经过代理'],
  [/^(?:EPROTO|ERR_SSL)/, '它不使用 https，请把地址改成 http:// 开头'],
  [/CERT|SELF_SIGNED|UNABLE_TO_VERIFY/, '它的安全证书不受信任'],
]

/** One request to a model service. Whatever is no answer becomes a `ModelError` that begins with the service's name. */
export async function fetchAnswer(service: string, url: string, request: RequestInit): Promise<Response> {
  const response = await fetch(url, {
    ...request,
    // A key must not travel on to another origin, and a redirected POST would arrive as a GET.
    redirect: 'manual',
  }).catch(async (error: unknown) => {
    const found = nameOf(causeOf(error))
    const cause = found === 'ENOTFOUND' && !(await findsNames()) ? 'EAI_AGAIN' : found
    const wasReached = cause === 'UND_ERR_SOCKET' || cause === 'ECONNRESET'
    const detail = causes.find(([name]) => name.test(cause))?.[1]
    throw new ModelError(
      cause === 'TimeoutError' ? 'timeout' : wasReached ? 'broken' : 'unreachable',
      `${service}: 网络连接失败（${cause}）：${url}`,
      { detail },
    )
  })
  if (response.status >= 300 && response.status < 400) {
    const target = response.headers.get('location') ?? '别处'
    throw new ModelError('refused', `${service}: 地址已转到 ${target}，请在设置里直接填写新地址`)
  }
  if (!response.ok) throw refusedAnswer(service, response.status, await response.text(), response.headers)
  if (response.headers.get('content-type')?.includes('text/html'))
    throw new ModelError('unreachable', `${service}: 这个地址是一个网页，不是模型服务：${url}`, {
      status: response.status,
      detail: '这个地址是一个网页，不是模型服务',
    })
  return response
}

/** A name that isn't found is misspelt, unless no other is found either: some systems say the same without a network. */
function findsNames(): Promise<boolean> {
  const lookups = modelServices.slice(0, 3).map(({ baseUrl }) => lookup(new URL(baseUrl).hostname))
  return Promise.any(lookups).then(
    () => true,
    () => false,
  )
}

/** The name of an error's cause, as far as it has one. */
export function nameOf(cause: unknown): string {
  if (!(cause instanceof Error)) return '未知原因'
  return 'code' in cause && typeof cause.code === 'string' ? cause.code : cause.name
}
