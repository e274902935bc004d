/*
 * Turns a failed connection into a text for the user and, where one input is to blame, the field
 * to correct. An error of another kind keeps its own message and names no field.
 */
import type { ConnectionProblem } from '../../../shared/hostApi/models'
import { messageOf } from '../../../shared/result'
import { ModelError, type ModelFailure, withServiceWords } from '../request/ModelError'

type Problem = [text: string, field?: ConnectionProblem['field']]

/**
 * The type requires an entry for every `ModelFailure`, so a new kind doesn't compile until it has
 * a text here.
 */
const problems: Record<ModelFailure, Problem> = {
  key: ['服务没有接受这个密钥', 'key'],
  region: ['这个服务不对你所在的地区开放：请经过代理访问，或换一个服务', 'address'],
  inactive: ['这个模型还没有开通：请到服务的控制台开通它，或换一个', 'model'],
  quota: ['这个模型的免费额度或套餐用量已用完：请到服务的控制台开通付费，或换一个', 'model'],
  credit: ['密钥有效，但账户欠费，或余额已用完：请先充值'],
  model: ['这个服务没有这个模型，它可能已经下线：请换一个', 'model'],
  unreachable: ['这个地址没有模型服务', 'address'],
  proxy: ['代理用不了'],
  timeout: ['等了几秒都没有回答，请检查网络；有些服务要经过代理', 'address'],
  broken: ['连接中途断开，请重试'],
  busy: ['连接没有问题，但服务正忙或限制了请求次数，请稍后再用'],
  server: ['服务内部出错，请稍后重试'],
  length: ['这个模型能读的内容太短，请换一个', 'model'],
  content: ['服务的内容审查没有通过'],
  refused: ['服务没有接受请求'],
}

/** Explains why a connection doesn't work, for the dialog in which the user has entered it. */
export function connectionProblem(error: unknown, hasKey = true): ConnectionProblem {
  if (!(error instanceof ModelError)) return { success: false, error: messageOf(error) }
  const [text, field] = problems[error.failure]
  if (error.failure === 'key' && !hasKey) return { success: false, error: '这个服务需要密钥', field }
  const explained = error.status === undefined && error.detail // the program's own words, since no service has answered
  // An empty `detail` also falls back to the table. With a status, the service's own words are
  // added to the text of the table.
  return { success: false, error: explained || withServiceWords(text, error), field }
}
