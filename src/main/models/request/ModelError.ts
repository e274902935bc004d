import { connectionDialog } from '../../../shared/models/connectionDialog'
import { isRecord, parseRecord } from '../../../shared/record'
import { maskSecrets } from '../../base/program/maskSecrets'

/** Why a model gave no answer, in the categories that are relevant to users. */
export type ModelFailure =
  | 'key'
  | 'region'
  | 'credit'
  | 'model'
  | 'unreachable'
  | 'timeout'
  | 'broken'
  | 'busy'
  | 'server'
  | 'length'
  | 'refused'

/** Describes a request that will be repeated after a delay. */
export interface RetryWait {
  /** 0 when the request is sent again. */
  secondsLeft: number
  failure: ModelFailure
}

interface ServiceAnswer {
  /** The HTTP status; undefined if the service didn't respond. */
  status?: number
  /** The message of the service. */
  detail?: string
  /** The delay in milliseconds that the service demands before the next request. */
  retryAfter?: number
}

export class ModelError extends Error {
  override readonly name = 'ModelError'
  readonly status: number | undefined
  readonly detail: string
  readonly retryAfter: number | undefined
  /** Whether a part of the answer had already arrived. The user may have seen it, so don't just repeat the request. */
  isMidAnswer = false

  constructor(
    readonly failure: ModelFailure,
    message: string,
    { status, detail = '', retryAfter }: ServiceAnswer = {},
  ) {
    super(message)
    this.status = status
    this.detail = detail
    this.retryAfter = retryAfter
  }
}

const explanations: Record<ModelFailure, string> = {
  key: `🔑 模型服务拒绝了密钥：请在${connectionDialog}里检查 API Key`,
  region: `🌐 模型服务不对这个地区开放：请经过代理访问，或在${connectionDialog}里换一个服务`,
  credit: `💳 模型服务的余额或额度已用完：请充值，或在${connectionDialog}里换一个服务`,
  model: `🔎 模型服务不认识这个模型：请在${connectionDialog}里检查模型名称，或换一个模型`,
  unreachable: `🔌 连不上模型服务：请检查网络和${connectionDialog}里的地址`,
  timeout: '⏱️ 模型服务太久没有响应：请稍后重试，或换一个模型',
  broken: '🔌 模型的回答中途断开：请重试',
  busy: '🚦 模型服务正忙或限制了请求次数：请稍后重试',
  server: '🛠️ 模型服务内部出错：请稍后重试，或换一个模型',
  length: '📏 内容太长，超出了这个模型一次能读的上限：请换一个上下文更长的模型，或新建对话',
  refused: '⚠️ 模型服务没有接受这次请求',
}

const interruptions = new Set<ModelFailure>(['broken', 'timeout', 'busy', 'server'])

/** Whether the connection or the service has failed while the model was answering. */
export const isInterruption = (error: unknown): boolean =>
  error instanceof ModelError && error.isMidAnswer && interruptions.has(error.failure)

const refusedImage = '🖼️ 模型服务没有接受图片：请去掉或换一张图片，或换一个支持图片的模型'

/**
 * Whether a service has rejected an image. This isn't always known in advance: the model or the image may be the
 * reason.
 */
export const refusesImages = ({ failure, detail }: ModelError): boolean =>
  (failure === 'refused' || failure === 'unreachable' || failure === 'server') &&
  /image|图片|图像/i.test(detail)

/** Explains an error to the user with a way to solve it; undefined for errors that no model has caused. */
export function explainModelFailure(error: unknown): string | undefined {
  if (!(error instanceof ModelError)) return undefined
  const { failure, detail, message, retryAfter = 0 } = error
  const explained = [detail, message].find((text) => text.includes(connectionDialog))
  if (explained) return explained // already explained, for example a missing setting
  const wait = retryAfter > 60_000 ? `约 ${Math.ceil(retryAfter / 60_000)} 分钟后可以重试` : ''
  const more = [serviceMessageOf(error), wait].filter(Boolean).join('，')
  const cause = refusesImages(error) ? refusedImage : explanations[failure]
  return more ? `${cause}（${more}）` : cause
}

const withDetail = new Set<ModelFailure>(['refused', 'busy', 'server'])

/** Returns the message of the service if it adds something to our explanation. */
export function serviceMessageOf({ failure, detail, message }: ModelError): string {
  const saysMore = withDetail.has(failure) || /[\u4e00-\u9fff]/.test(detail)
  return saysMore ? (detail || (failure === 'refused' ? message : '')).slice(0, 200) : ''
}

/** Returns the status text while a request waits to be repeated, and when it is sent again. */
export function explainRetryWait({ secondsLeft, failure }: RetryWait): string {
  if (secondsLeft === 0) return '🧠 正在等待模型响应…'
  const reason = failure === 'busy' ? '🚦 模型服务正忙或限制了请求次数' : '⚠️ 模型暂时无响应'
  return `${reason}，${secondsLeft}s 后自动重试…`
}

/** Some services return a whole page or file as the reason. Only its beginning is searched. */
const longestReason = 20_000

/** Creates the error for a response with an error status. */
export function refusedAnswer(service: string, status: number, text: string, headers?: Headers): ModelError {
  const body = text.slice(0, longestReason)
  const shown = maskSecrets(body).slice(0, 2000)
  return new ModelError(classify(status, body), `${service} API error ${status}: ${shown}`, {
    status,
    detail: messageInBody(shown),
    retryAfter: retryAfterOf(headers, body),
  })
}

function messageInBody(body: string): string {
  const answer = parseRecord(body) ?? {}
  const error = isRecord(answer.error) ? answer.error.message : (answer.error ?? answer.message)
  return typeof error === 'string' ? error : ''
}

/** The phrases of different services for a request that is longer than the model can read. */
const tooLong =
  /context[ _](?:length|window|size|limit)|maximum context|prompt (?:is too long|exceeds)|too many tokens|token limit|input (?:length|token count)|maximum prompt|max message tokens|max_seq_len|上下文长度|超长/i

function classify(status: number, body: string): ModelFailure {
  if (
    /insufficient[ _](?:balance|quota|credit)|credit balance|余额不足|额度|欠费/i.test(body) ||
    status === 402
  )
    return 'credit'
  if (
    /unsupported_country|(?:country|region|territory|location)\b.{0,30}\bnot (?:supported|available)/i.test(
      body,
    )
  )
    return 'region'
  if (status === 401 || status === 403 || /invalid[ _]api[ _]key|incorrect api key|拒绝了密钥/i.test(body))
    return 'key'
  if (tooLong.test(body)) return 'length'
  if (
    /model\b.{0,80}(?:not[ _](?:exist|found)|does not exist)|(?:unknown|invalid) model|模型不存在/is.test(
      body,
    )
  )
    return 'model'
  if (status === 404 || status === 405 || body.includes('无法连接')) return 'unreachable'
  if (status === 408 || status === 504) return 'timeout'
  if (status === 429 || status === 503 || status === 529 || /overloaded|rate.?limit/i.test(body))
    return 'busy'
  return status >= 500 ? 'server' : 'refused'
}

/** Returns the delay before the next request. Most services send it as a header, some only in the message. */
function retryAfterOf(headers: Headers | undefined, body: string): number | undefined {
  const milliseconds = Number(headers?.get('retry-after-ms') ?? NaN)
  if (milliseconds >= 0) return milliseconds
  const after = headers?.get('retry-after')
  if (after) {
    const time = Number.isNaN(Number(after)) ? Date.parse(after) - Date.now() : Number(after) * 1000
    if (!Number.isNaN(time)) return Math.max(0, time)
  }
  const seconds = /(?:try again in|retry in|"retryDelay":) ?"?(\d+(?:\.\d+)?)s/i.exec(body)?.[1]
  return seconds ? Number(seconds) * 1000 : undefined
}

export function abortError(): Error {
  const error = new Error('aborted')
  error.name = 'AbortError'
  return error
}
