import { connectionDialog } from '../../../shared/models/connectionDialog'
import { maskSecrets } from '../../base/program/maskSecrets'
import { readRefusal } from './readRefusal'

/** Why a model gave no answer, in the categories that are relevant to users. */
export type ModelFailure =
  | 'key'
  | 'region'
  /** The account may not use the model before it is activated. */
  | 'inactive'
  /** The free tokens or those of a plan are used up. */
  | 'quota'
  | 'credit'
  | 'model'
  | 'unreachable'
  | 'proxy'
  | 'timeout'
  | 'broken'
  | 'busy'
  | 'server'
  | 'length'
  /** The service doesn't allow the content. */
  | 'content'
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
  inactive: `🔒 这个模型还没有开通：请到模型服务的控制台开通它，或在${connectionDialog}里换一个模型`,
  quota: `🎟️ 这个模型的免费额度或套餐用量已用完：请到模型服务的控制台开通付费，或在${connectionDialog}里换一个模型`,
  credit: `💳 模型服务的账户欠费，或余额已用完：请充值，或在${connectionDialog}里换一个服务`,
  model: `🔎 模型服务没有这个模型，它可能已经下线：请在${connectionDialog}里换一个`,
  unreachable: `🔌 连不上模型服务：请检查网络和${connectionDialog}里的地址`,
  proxy: '🔌 没有连到模型服务，因为代理用不了',
  timeout: '⏱️ 模型服务太久没有响应：请稍后重试，或换一个模型',
  broken: '🔌 模型的回答中途断开：请重试',
  busy: '🚦 模型服务正忙或限制了请求次数：请稍后重试',
  server: '🛠️ 模型服务内部出错：请稍后重试，或换一个模型',
  length: '📏 内容太长，超出了这个模型一次能读的上限：请换一个上下文更长的模型，或新建对话',
  content: '🚫 模型服务的内容审查没有通过：请改写后再发，或新建对话',
  refused: '⚠️ 模型服务没有接受这次请求',
}

const interruptions = new Set<ModelFailure>(['broken', 'busy', 'server'])

/**
 * Whether the connection or the service has failed while the model was answering, so that the answer can be continued.
 * After a timeout, the user decides, because each request is paid for.
 */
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
  const cause = refusesImages(error) ? refusedImage : explanations[failure]
  const wait = retryAfter > 60_000 ? `（约 ${Math.ceil(retryAfter / 60_000)} 分钟后可以重试）` : ''
  return withServiceWords(cause + wait, error)
}

/** Adds the words of the service below our explanation. */
export const withServiceWords = (explanation: string, { detail }: ModelError): string =>
  detail ? `${explanation}\n${detail.slice(0, 300)}` : explanation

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
  const body = maskSecrets(text.slice(0, longestReason))
  const { failure, words } = readRefusal(status, body)
  return new ModelError(failure, `${service} API error ${status}: ${body.slice(0, 2000)}`, {
    status,
    detail: words,
    retryAfter: retryAfterOf(headers, body),
  })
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
