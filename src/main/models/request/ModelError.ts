import { isRecord, parseRecord } from '../../../shared/record'
import { maskSecrets } from '../../base/program/maskSecrets'

/** Why a model gave no answer, as far as it matters to a user. */
type ModelFailure =
  'key' | 'credit' | 'model' | 'unreachable' | 'timeout' | 'broken' | 'busy' | 'length' | 'refused'

export class ModelError extends Error {
  override readonly name = 'ModelError'
  constructor(
    readonly failure: ModelFailure,
    message: string,
    /** The HTTP status, when the service answered at all. */
    readonly status?: number,
    /** The service's own words. */
    readonly detail = '',
  ) {
    super(message)
  }
}

const explanations: Record<ModelFailure, string> = {
  key: '🔑 模型服务拒绝了密钥：请在「API 设置」里检查 API Key',
  credit: '💳 模型服务的余额或额度已用完：请充值，或换一个模型',
  model: '🔎 模型服务不认识这个模型：请检查模型名称，或换一个模型',
  unreachable: '🔌 连不上模型服务：请检查网络和「API 设置」里的地址',
  timeout: '⏱️ 模型服务太久没有响应：请稍后重试，或换一个模型',
  broken: '🔌 模型的回答中途断开：请重试',
  busy: '🚦 模型服务正忙或限制了请求次数：请稍后重试',
  length: '📏 对话太长，超出了这个模型的上限：请新建对话，或换一个上下文更长的模型',
  refused: '⚠️ 模型服务没有接受这次请求',
}

/** The cause in words that a user can act on; nothing for errors that no model caused. */
export function explainModelFailure(error: unknown): string | undefined {
  if (!(error instanceof ModelError)) return undefined
  const { failure, detail, message } = error
  const saysMore = failure === 'refused' || failure === 'busy' || /[\u4e00-\u9fff]/.test(detail)
  const own = saysMore ? detail || (failure === 'refused' ? message : '') : ''
  return own ? `${explanations[failure]}（${own.slice(0, 200)}）` : explanations[failure]
}

/** An answer with a status outside the OK range. */
export function refusedAnswer(service: string, status: number, body: string, key = ''): ModelError {
  const shown = maskSecrets(key ? body.replaceAll(key, '***') : body).slice(0, 2000)
  const text = `${service} API error ${status}: ${shown}`
  return new ModelError(classify(status, body), text, status, ownWords(shown))
}

function ownWords(body: string): string {
  const answer = parseRecord(body) ?? {}
  const error = isRecord(answer.error) ? answer.error.message : (answer.error ?? answer.message)
  return typeof error === 'string' ? error : ''
}

function classify(status: number, body: string): ModelFailure {
  if (
    /insufficient[ _](?:balance|quota|credit)|credit balance|余额不足|额度|欠费/i.test(body) ||
    status === 402
  )
    return 'credit'
  if (status === 401 || status === 403 || /invalid[ _]api[ _]key|incorrect api key|拒绝了密钥/i.test(body))
    return 'key'
  if (/context[ _](?:length|window)|maximum context|prompt is too long|too many tokens/i.test(body))
    return 'length'
  if (
    /model\b.{0,80}(?:not[ _](?:exist|found)|does not exist)|(?:unknown|invalid) model|模型不存在/is.test(
      body,
    )
  )
    return 'model'
  if (status === 404 || body.includes('无法连接')) return 'unreachable'
  if (status === 408 || status === 504) return 'timeout'
  return status === 429 || status >= 500 ? 'busy' : 'refused'
}

export function abortError(): Error {
  const error = new Error('aborted')
  error.name = 'AbortError'
  return error
}
