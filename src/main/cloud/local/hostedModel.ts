import { causeOf, messageOf } from '../../../shared/result'
import { cappedMaxTokens, noReasoningField } from '../../../shared/models/modelTraits'
import type { SecretStore } from '../../storage/secrets/secretStore'
import { Refusal } from './routes'

interface HostedModel {
  baseUrl: string
  apiKey: string
  model: string
}

/** Asks the model that the user connected for a chat completion, whatever model the request names. */
export class ModelRelay {
  /** `ownPort` is this service's: its own address would ask it again, without end. */
  constructor(
    private readonly secrets: SecretStore,
    /** The key that the environment holds for an address. */
    private readonly environmentKey: (url: string) => string,
    private readonly ownPort: () => number,
  ) {}

  async ask(body: Record<string, unknown>, signal: AbortSignal): Promise<Response> {
    const model = await this.connectedModel()
    const request = addressTo(model.model, body)
    if (!body.stream) return accepted(await post(model, request, signal))
    const counted = { ...request, stream_options: { include_usage: true } }
    const response = await post(model, counted, signal)
    // Some services don't know the option that asks for token counts.
    if (response.status !== 400) return accepted(response)
    return accepted(await post(model, request, signal))
  }

  private async connectedModel(): Promise<HostedModel> {
    const model = parseModel(await this.secrets.get('hosted_model'))

    if (!model) throw new Refusal(424, '还没有连接模型：请在「API 设置」里填写模型服务的地址、密钥和模型名')
    const { hostname, port } = new URL(model.baseUrl)
    if (['127.0.0.1', 'localhost'].includes(hostname) && Number(port) === this.ownPort())
      throw new Refusal(424, '连接的模型地址是本机服务自己，请在「API 设置」里填写模型服务的地址')
    return { ...model, apiKey: model.apiKey || this.environmentKey(model.baseUrl) }
  }
}

/** The request was made for a hosted model: its limit and its switch for reasoning are not this one's. */
function addressTo(model: string, body: Record<string, unknown>): Record<string, unknown> {
  const { thinking, enable_thinking, max_tokens: wanted, ...rest } = body
  const withoutReasoning = thinking !== undefined || enable_thinking === false
  const limit = typeof wanted === 'number' ? cappedMaxTokens(model, wanted) : undefined
  return { ...rest, model, max_tokens: limit, ...(withoutReasoning && noReasoningField(model)) }
}

function parseModel(text: string | undefined): HostedModel | undefined {
  try {
    const { baseUrl, apiKey = '', model } = JSON.parse(text ?? '') as Partial<HostedModel>
    if (!baseUrl || !model || !/^https?:$/.test(new URL(baseUrl).protocol)) return undefined
    return { baseUrl: baseUrl.replace(/\/+$/, ''), apiKey, model }
  } catch {
    return undefined
  }
}

async function post(model: HostedModel, body: unknown, signal: AbortSignal): Promise<Response> {
  try {
    return await fetch(`${model.baseUrl}/chat/completions`, {
      method: 'POST',
      headers: {
        'Content-Type': 'application/json',
        ...(model.apiKey && { Authorization: `Bearer ${model.apiKey}` }),
      },
      body: JSON.stringify(body),
      redirect: 'error',
      signal,
    })
  } catch (error) {
    signal.throwIfAborted()
    throw new Refusal(502, `无法连接模型服务 ${new URL(model.baseUrl).host}：${messageOf(causeOf(error))}`)
  }
}

/** A refused key is the model service's affair: passed on as it is, it would look like a lost sign-in here. */
async function accepted(response: Response): Promise<Response> {
  if (response.ok) return response
  const detail = errorText(await response.text())
  if (response.status === 401 || response.status === 403)
    throw new Refusal(424, `模型服务拒绝了密钥，请在「API 设置」里检查：${detail}`)
  throw new Refusal(response.status, `模型服务返回错误（HTTP ${response.status}）：${detail}`)
}

function errorText(body: string): string {
  try {
    const { error, message } = JSON.parse(body) as { error?: { message?: string } | string; message?: string }
    const text = typeof error === 'string' ? error : error?.message
    return text ?? message ?? body.slice(0, 500)
  } catch {
    return body.slice(0, 500) || '没有说明原因'
  }
}
