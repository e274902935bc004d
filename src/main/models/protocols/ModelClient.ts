import { currentTask } from '../../base/program/taskContext'
import type { ModelFacts } from '../../../shared/models/models'
import { hideKey } from '../../base/program/maskSecrets'
import { isRecord, type JsonRecord, parseRecord } from '../../../shared/record'
import { AnswerCollector } from './AnswerCollector'
import { readModelList } from './readModelList'
import { ContextWindow, type Fitted } from '../request/ContextWindow'
import { factsOf } from '../request/factsOf'
import { fetchAnswer } from '../request/fetchAnswer'
import { storeListedFacts } from '../request/listedFacts'
import { learnBlindness } from '../request/imageProblem'
import { ModelError, refusesImages } from '../request/ModelError'
import { withEarlierImages, withoutRefusedImages } from '../request/refusedImages'
import { streamRequest, type Progress } from '../request/streamRequest'
import { answerLimitIn, toolLimitIn, withinToolLimit, withMissingServers } from '../request/limitsInRefusals'
import { ToolNames } from '../request/ToolNames'
import { type LearnedLimits, learnedLimits } from '../request/learnedLimits'
import type {
  ChatOptions,
  ChatResult,
  LLMMessage,
  LLMProvider,
  OfferedTool,
  ProviderConfig,
  Thinking,
  ToolCall,
} from '../request/types'
import { estimateUsage } from '../request/usage'

export interface Endpoint {
  /** The name of the service in error messages. */
  name: string
  url: string
  /** Used instead if there is no service at `url`. */
  otherUrl?: string
  /** The address that lists the models of the service. */
  modelsUrl?: string
  headers: () => Record<string, string>
}

/** Returns the header with which most services receive the key. */
export function bearer(apiKey: string): Record<string, string> {
  return apiKey ? { Authorization: `Bearer ${apiKey}` } : {}
}

export interface AnswerReader {
  read(line: string): Progress
}

/**
 * The common part of all clients: sends a streamed request, and repeats it without the parts that the service
 * rejects.
 */
export abstract class ModelClient implements LLMProvider {
  readonly name: string
  protected readonly toolNames = new ToolNames()
  protected readonly context: ContextWindow
  /** Updated for each chat, because learned limits expire after a while. */
  protected limits: LearnedLimits
  protected readonly facts: ModelFacts
  /** The ids of all calls so far. They must be unique across conversations, because the page finds calls by id. */
  private readonly callIds = new Set<string>()
  private readonly convertedMessages = new WeakMap<LLMMessage, LLMMessage>()
  private missingServers = ''
  /** The smallest share of the estimated size that a request may really have. */
  protected readonly smallestShareOfEstimate: number = 0.6

  constructor(
    readonly config: ProviderConfig,
    protected endpoint: Endpoint,
  ) {
    this.name = endpoint.name
    this.limits = learnedLimits(this.name, config)
    this.facts = factsOf(config)
    this.context = new ContextWindow(
      Math.min(this.facts.contextLength ?? Infinity, this.limits.readableLength),
    )
    hideKey(config.apiKey) // some services repeat the key in their error messages
  }

  protected abstract body(messages: LLMMessage[], options: ChatOptions): Record<string, unknown>
  protected abstract reader(answer: AnswerCollector): AnswerReader

  async chat(messages: LLMMessage[], options: ChatOptions = {}): Promise<ChatResult> {
    const { tools: wanted = [] } = options
    const own = messages.map((message) => this.withoutForeignThinking(message))
    this.toolNames.register(wanted)
    this.limits = learnedLimits(this.name, this.config)
    const { refusals, refusedImages } = this.limits
    let omitted = refusedImages
    /** Returns whether the request can be repeated without images. The caller may repeat failed requests itself. */
    const omitImages = () => {
      const { size } = omitted
      if (this.config.maxRetries > 0) omitted = withEarlierImages(omitted, own)
      return omitted.size > size
    }
    for (;;) {
      const { count } = refusals
      const { tools, missing } = withinToolLimit(wanted, this.limits.mostTools)
      this.reportMissing(missing, options)
      const told = withMissingServers(withoutRefusedImages(own, omitted), missing)
      const fitted = this.fit(told, tools)
      const maxTokens = Math.min(options.maxTokens ?? Infinity, this.context.roomAfter(fitted))
      const body = refusals.withoutRefused(this.body(fitted.messages, { ...options, tools, maxTokens }))
      try {
        const result = await this.ask(body, fitted.messages, options)
        if (omitted.size > refusedImages.size) learnBlindness(this.config)
        this.limits.refusedImages = omitted
        return tools.length > 0 && !('tools' in body) ? { ...result, hasToolsInText: true } : result
      } catch (error) {
        if (!(error instanceof ModelError) || error.isMidAnswer) throw error
        const mayRepeat =
          error.failure === 'length'
            ? this.shrink(fitted, told, tools)
            : (refusesImages(error) && omitImages()) ||
              this.learnAnswerLimit(error, body) ||
              this.learnToolLimit(error, tools) ||
              refusals.learn(error, body, count) ||
              this.switchToOtherUrl(error) ||
              (error.failure === 'refused' && omitImages())
        if (!mayRepeat) throw error
      }
    }
  }

  get contextLength(): number | undefined {
    return this.context.length === Infinity ? undefined : Math.floor(this.context.length)
  }

  roomForMessages(tools: OfferedTool[]): number {
    return this.context.roomForMessages(tools)
  }

  /** Returns whether the request can be repeated with a shorter limit for the answer. */
  private learnAnswerLimit(error: ModelError, body: JsonRecord): boolean {
    const limit = answerLimitIn(error, body)
    if (limit !== undefined) this.limits.longestAnswer = limit
    return limit !== undefined
  }

  /** Returns whether the request can be repeated with fewer tools. */
  private learnToolLimit(error: ModelError, tools: OfferedTool[]): boolean {
    const limit = toolLimitIn(error, tools.length)
    if (limit === undefined || withinToolLimit(tools, limit).missing.length === 0) return false
    this.limits.mostTools = limit
    return true
  }

  private reportMissing(servers: string[], { onMissingServers }: ChatOptions): void {
    const isKnown = servers.join() === this.missingServers
    this.missingServers = servers.join()
    if (!isKnown) onMissingServers?.(servers)
  }

  private shrink(fitted: Fitted, messages: LLMMessage[], tools: OfferedTool[]): boolean {
    const canShrink = this.context.shrink(fitted, messages, tools)
    this.limits.readableLength = this.context.length // also for the clients of later turns
    return canShrink
  }

  /** Throws if the messages are certainly too long, because some servers would truncate them silently. */
  private fit(messages: LLMMessage[], tools: OfferedTool[]): Fitted {
    const fitted = this.context.fit(messages, tools)
    const { size } = fitted
    const { length } = this.context
    if (size * this.smallestShareOfEstimate <= length) return fitted
    const detail = `这次请求约 ${size} tokens，模型的上下文长度是 ${length}`
    throw new ModelError('length', `${this.name}: ${detail}`, { detail })
  }

  async testConnection(): Promise<void> {
    const firstWord = new AbortController()
    const stop = () => firstWord.abort()
    const { signal } = firstWord
    const options: ChatOptions = {
      withoutReasoning: true,
      maxTokens: 64,
      signal,
      onStream: stop,
      onThinking: stop,
    }
    await this.chat([{ role: 'user', content: '你好' }], options).catch((error: unknown) => {
      if (!signal.aborted) throw error
    })
  }

  /** Throws if the service doesn't list its models. */
  async listModels(signal: AbortSignal): Promise<string[]> {
    const { name, modelsUrl = '', headers } = this.endpoint
    const response = await fetchAnswer(name, modelsUrl, { headers: headers(), signal })
    const models = this.modelsIn(parseRecord(await response.text().catch(() => '')) ?? {})
    if (!Array.isArray(models))
      throw new ModelError('unreachable', `${name}: 没有列出模型`, { status: response.status })
    const listed = readModelList(models.filter(isRecord))
    storeListedFacts(this.config.baseUrl, listed)
    return listed.map((model) => model.name)
  }

  protected modelsIn({ data }: JsonRecord): unknown {
    return data
  }

  private switchToOtherUrl({ failure, status }: ModelError): boolean {
    const { otherUrl } = this.endpoint
    const isElsewhere = failure === 'unreachable' && status !== undefined
    if (!otherUrl || !isElsewhere) return false
    this.endpoint = { ...this.endpoint, url: otherUrl, otherUrl: undefined }
    return true
  }

  /** Returns the limit for the answer, if it is known. Otherwise, the default of the service applies. */
  protected maxTokens({ maxTokens = Infinity }: ChatOptions): number | undefined {
    const limit = Math.min(this.facts.answerLimit ?? Infinity, this.limits.longestAnswer)
    return limit === Infinity ? undefined : Math.min(maxTokens, limit)
  }

  /** Returns the digest of a request, if signed thinking in its answer is only valid after the same messages. */
  protected digestOf(_body: JsonRecord): string | undefined {
    return undefined
  }

  private async ask(body: JsonRecord, messages: LLMMessage[], options: ChatOptions): Promise<ChatResult> {
    const answer = new AnswerCollector(options, this.toolNames.realName)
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
      isMidCall: () => answer.isMidCall,
    }).catch((error: unknown) => {
      if (error instanceof ModelError) error.isMidAnswer = answer.hasBegun
      throw error
    })
    answer.usage ??= estimateUsage(messages, answer.written)
    for (const { id } of messages.flatMap((message) => message.tool_calls ?? [])) this.callIds.add(id)
    const result = answer.result(this.config.model, this.callIds)
    const { identity: returnsTo } = this
    for (const call of result.toolCalls) if (call.extra !== undefined) call.returnsTo = returnsTo
    if (result.thinking) Object.assign(result.thinking, { returnsTo, follows: this.digestOf(body) })
    return result
  }

  private get identity(): string {
    return `${this.config.baseUrl} ${this.config.model}`
  }

  /** Removes thinking and signatures of another service, which this one may reject. */
  private withoutForeignThinking(message: LLMMessage): LLMMessage {
    const isForeign = ({ returnsTo }: ToolCall | Thinking) =>
      returnsTo !== undefined && returnsTo !== this.identity
    const { thinking, tool_calls: calls } = message
    if (!(thinking && isForeign(thinking)) && !calls?.some(isForeign)) return message
    const known = this.convertedMessages.get(message)
    if (known) return known
    const own = {
      ...message,
      thinking: undefined,
      ...(calls && { tool_calls: calls.map((call) => ({ ...call, extra: undefined })) }),
    }
    this.convertedMessages.set(message, own)
    return own
  }
}
