import { causeOf, messageOf } from '../../../shared/result'

/** Thrown when the user's proxy doesn't work. Otherwise, the service would seem to be the cause. */
export class ProxyError extends Error {
  readonly code = 'PROXY'
}

/** Explanations of connection errors that tell the user what to check. */
const problems: [RegExp, string][] = [
  [/^ENOTFOUND$/, '找不到这个地址，请检查拼写'],
  [/^EAI_AGAIN$/, '网络不通，查不到这个地址'],
  [/^ECONNREFUSED$/, '那里没有服务在运行，请先启动它，或检查端口'],
  [/^(?:ENETUNREACH|EHOSTUNREACH|ENETDOWN)$/, '网络不通'],
  [/^(?:ETIMEDOUT|UND_ERR_CONNECT_TIMEOUT)$/, '连接没有回应，请检查网络；有些服务要经过代理'],
  [/^(?:EPROTO|ERR_SSL)/, '它不使用 https，请把地址改成 http:// 开头'],
  [/CERT|SELF_SIGNED|UNABLE_TO_VERIFY/, '它的安全证书不受信任'],
]

export const networkProblem = (code: string): string | undefined =>
  problems.find(([name]) => name.test(code))?.[1]

/** Returns why a request has failed: an explanation of the network error, or else the message of the error. */
export function requestProblem(error: unknown): string {
  const cause = causeOf(error)
  const code = codeOf(cause)
  return networkProblem(code === 'TimeoutError' ? 'ETIMEDOUT' : code) ?? messageOf(cause)
}

/** Returns the code of an error; its name if it has no code. */
export function codeOf(cause: unknown): string {
  if (!(cause instanceof Error)) return '未知原因'
  return 'code' in cause && typeof cause.code === 'string' ? cause.code : cause.name
}
