import { connectionDialog } from '../../../../shared/models/connectionDialog'
import type { SecretStore } from '../../../storage/secrets/secretStore'
import { HttpError } from '../routes'

export interface Connection {
  /** The protocol to use if the URL doesn't determine it. */
  provider: string
  baseUrl: string
  apiKey: string
  model: string
}

/** A part of an answer, in the streaming format of the chat completions API. */
export interface Chunk {
  model: string
  choices: { index: number; delta: Delta; finish_reason: string | null }[]
  usage?: object
}

interface Delta {
  content?: string
  reasoning_content?: string
  reasoning_details?: object[]
  tool_calls?: object[]
}

/**
 * Sends a chat completion request in the protocol of the model's service. Calls `onChunk` with each part and resolves
 * to the whole answer. Throws an `HttpError` if that fails.
 */
export type CompleteChat = (
  connection: Connection,
  request: Record<string, unknown>,
  call: { signal: AbortSignal; onChunk?: (chunk: Chunk) => void },
) => Promise<object>

/** The model that the user has connected. It is used for all requests, whatever model they name. */
export class ConnectedModel {
  /**
   * `ownPort` returns the port of this service, so that a connection to itself can be rejected instead of causing
   * endless requests.
   */
  constructor(
    private readonly secrets: SecretStore,
    private readonly completeChat: CompleteChat,
    private readonly ownPort: () => number,
  ) {}

  async ask(request: Record<string, unknown>, call: Parameters<CompleteChat>[2]): Promise<object> {
    return this.completeChat(await this.connection(), request, call)
  }

  private async connection(): Promise<Connection> {
    const connection = parseConnection(await this.secrets.get('hosted_model'))
    if (!connection)
      throw new HttpError(424, `还没有连接模型：请在${connectionDialog}里填写模型服务的地址、密钥和模型名`)
    const { hostname, port } = new URL(connection.baseUrl)
    if (['127.0.0.1', 'localhost'].includes(hostname) && Number(port) === this.ownPort())
      throw new HttpError(424, `连接的模型地址是本机服务自己，请在${connectionDialog}里填写模型服务的地址`)
    return connection
  }
}

function parseConnection(text: string | undefined): Connection | undefined {
  try {
    const { provider = 'custom', baseUrl, apiKey = '', model } = JSON.parse(text ?? '') as Partial<Connection>
    if (!baseUrl || !model || !/^https?:$/.test(new URL(baseUrl).protocol)) return undefined
    return { provider, baseUrl: baseUrl.replace(/\/+$/, ''), apiKey, model }
  } catch {
    return undefined
  }
}
