import { estimateTokens } from '../../../shared/models/estimateTokens'
import { currentTask } from '../../base/program/taskContext'
import type { ModelFacts } from '../../../shared/models/models'
import { hideKey } from '../../base/program/maskSecrets'
import { isRecord, type JsonRecord, parseRecord } from '../../../shared/record'
import { Answer } from './Answer'
import { ContextWindow, type Fitted } from '../request/ContextWindow'
import { factsOf } from '../request/factsOf'
import { fetchAnswer } from '../request/fetchAnswer'
import { ModelError } from '../request/ModelError'
import { streamRequest, type Progress } from '../request/streamRequest'
import { ToolNames } from '../request/ToolNames'
import { type LearnedLimits, learnedLimits } from '../request/learnedLimits'
import type {
  ChatOptions,
  ChatResult,
  LLMMessage,
  LLMProvider,
  OfferedTool,
  ProviderConfig,
  ToolCall,
} from '../request/types'
import { count, estimateUsage } from '../request/usage'

export interface Endpoint {
  /** As errors name the service. */
  name: string
  url: string
  /** Asked instead when nothing answers at `url`. */
  otherUrl?: string
  /** Lists the service's models. */
  modelsUrl?: string
  headers: () => Record<string, string>
}

/** How most services are given the key. */
export function bearer(apiKey: string): Record<string, string> {
  return apiKey ? { Authorization: `Bearer ${apiKey}` } : {}
}

export interface AnswerReader {
  read(line: string): Progress
}

/** What all clients share: one streamed request, asked again without what the service refuses. */
export abstract class ModelClient implements LLMProvider {
  readonly name: string
  readonly countTokens = estimateTokens
  protected readonly toolNames = new ToolNames()
  protected readonly context: ContextWindow
  /** Looked up for each chat, because they are forgotten after a while. */
  protected limits: LearnedLimits
  protected readonly facts: ModelFacts
  /** Of all calls so far: a team's roles ask in conversations of their own, and the page knows their calls by id. */
  private readonly callIds = new Set<string>()
  private readonly ownForms = new WeakMap<LLMMessage, LLMMessage>()
  /** How far below the estimate a request's true size may lie. */
  protected readonly leastOfEstimate: number = 0.6

  constructor(
    readonly config: ProviderConfig,
    protected endpoint: Endpoint,
  ) {
    this.name = endpoint.name
    this.limits = learnedLimits(this.name, config)
    this.facts = factsOf(config)
    this.context = new ContextWindow(this.facts.contextLength ?? Infinity)
    hideKey(config.apiKey) // services repeat it in their refusals
  }

  protected abstract body(messages: LLMMessage[], options: ChatOptions): Record<string, unknown>
  protected abstract reader(answer: Answer): AnswerReader

  async chat(messages: LLMMessage[], options: ChatOptions = {}): Promise<ChatResult> {
    const { tools = [] } = options
    const own = messages.map((message) => this.withoutForeign(message))
    this.toolNames.offer(tools)
    this.limits = learnedLimits(this.name, this.config)
    const { refusals } = this.limits
    for (;;) {
      const { count } = refusals
      const fitted = this.fit(own, tools)
      const maxTokens = Math.min(options.maxTokens ?? Infinity, this.context.roomAfter(fitted))
      const hasToolsInText = refusals.toolCalls && tools.length > 0
      const body = refusals.withoutRefused(this.body(fitted.messages, { ...options, maxTokens }))
      try {
        const result = await this.ask(body, fitted.messages, options)
        return hasToolsInText ? { ...result, hasToolsInText } : result
      } catch (error) {
        const isTooLong = error instanceof ModelError && error.failure === 'length'
        const mayRepeat = isTooLong
          ? this.context.shrink(fitted, own, tools)
          : refusals.learn(error, body, count) || this.turnToOtherUrl(error)
        if (!mayRepeat) throw error
      }
    }
  }

  roomForMessages(tools: OfferedTool[]): number {
    return this.context.roomForMessages(tools)
  }

  /** Throws when the messages are surely too long: some servers would cut them without a word. */
  private fit(messages: LLMMessage[], tools: OfferedTool[]): Fitted {
    const fitted = this.context.fit(messages, tools)
    const { size } = fitted
    const { length } = this.context
    if (size * this.leastOfEstimate <= length) return fitted
    const detail = `这次请求约 ${size} tokens，模型的上下文长度是 ${length}`
    throw new ModelError('length', `${this.name}: ${detail}`, { detail })
  }

  async testConnection(): Promise<void> {
    const firstWord = new AbortController()
    const hear = () => firstWord.abort()
    const { signal } = firstWord
    const options = { enableDeepThink: false, maxTokens: 64, signal, onStream: hear, onThinking: hear }
    await this.chat([{ role: 'user', content: '你好' }], options).catch((error: unknown) => {
      if (!signal.aborted) throw error
    })
  }

  /** Throws when the service lists none. */
  async listModels(signal: AbortSignal): Promise<string[]> {
    const { name, modelsUrl = '', headers } = this.endpoint
    const response = await fetchAnswer(name, modelsUrl, { headers: headers(), signal })
    const models = this.modelsIn(parseRecord(await response.text()) ?? {})
    if (Array.isArray(models)) return chatModels(models.filter(isRecord))
    throw new ModelError('unreachable', `${name}: 没有列出模型`, { status: response.status })
  }

  protected modelsIn({ data }: JsonRecord): unknown {
    return data
  }

  private turnToOtherUrl(error: unknown): boolean {
    const { otherUrl } = this.endpoint
    const isElsewhere =
      error instanceof ModelError && error.failure === 'unreachable' && error.status !== undefined
    if (!otherUrl || !isElsewhere) return false
    this.endpoint = { ...this.endpoint, url: otherUrl, otherUrl: undefined }
    return true
  }

  /** What the model may answer, as far as its limit is known: the service's own default holds else. */
  protected maxTokens({ maxTokens = Infinity }: ChatOptions): number | undefined {
    const { answerLimit } = this.facts
    return answerLimit && Math.min(maxTokens, answerLimit)
  }

  private async ask(body: object, messages: LLMMessage[], options: ChatOptions): Promise<ChatResult> {
    const answer = new Answer(options, this.toolNames.realName)
    const reader = this.reader(answer)
    await streamRequest({
      service: this.name,
      url: this.endpoint.url,
      headers: this.endpoint.headers(),
      body,
      signal: options.signal ?? currentTask()?.signal,
      timeoutMs: this.config.timeoutMs,
      maxRetries: this.config.maxRetries,
      onRetryWait: options.onRetryWait,
      readLine: (line) => reader.read(line),
    })
    answer.usage ??= estimateUsage(messages, answer.written)
    for (const { id } of messages.flatMap((message) => message.tool_calls ?? [])) this.callIds.add(id)
    const result = answer.result(this.config.model, this.callIds)
    for (const call of result.toolCalls)
      if (call.reasoning !== undefined || call.extra !== undefined) call.returnsTo = this.identity
    return result
  }

  private get identity(): string {
    return `${this.config.baseUrl} ${this.config.model}`
  }

  /** Reasoning and signatures mean nothing to another service, and may be refused by it. */
  private withoutForeign(message: LLMMessage): LLMMessage {
    const isForeign = ({ returnsTo }: ToolCall) => returnsTo !== undefined && returnsTo !== this.identity
    if (!message.tool_calls?.some(isForeign)) return message
    const known = this.ownForms.get(message)
    if (known) return known
    const calls = message.tool_calls.map((call) => ({ ...call, reasoning: undefined, extra: undefined }))
    const own = { ...message, tool_calls: calls }
    this.ownForms.set(message, own)
    return own
  }
}

/** Models that don't chat. */
const otherPurpose =
  /embed|rerank|whisper|tts|dall-e|moderation|image|audio|realtime|transcribe|davinci|babbage|sora/i

/** The names of those that chat, the newest first, without the releases of a model that is listed itself. */
function chatModels(models: JsonRecord[]): string[] {
  const names = models
    .toSorted((one, other) => count(other.created) - count(one.created))
    .map(({ name, id = name }) => String(id).replace(/^models\//, ''))
  const isRelease = (name: string) => {
    const model = name.replace(/-(?:\d{4}-\d\d-\d\d|\d{8}|\d{4})$/, '')
    return model !== name && names.includes(model)
  }
  return names.filter((name) => !otherPurpose.test(name) && !isRelease(name))
}
