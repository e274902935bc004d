import { currentTask } from '../../base/program/taskContext'
import { modelFacts } from '../../../shared/models/models'
import { hideKey } from '../../base/program/maskSecrets'
import { Answer } from './Answer'
import { streamRequest, type Progress } from '../request/streamRequest'
import { ToolNames } from '../request/ToolNames'
import { Refusals } from '../request/Refusals'
import type { ChatOptions, ChatResult, LLMMessage, LLMProvider, ProviderConfig } from '../request/types'
import { countTokens, estimateUsage } from '../request/usage'

export interface Endpoint {
  /** As errors name the service. */
  name: string
  url: string
  headers: () => Record<string, string>
}

export interface AnswerReader {
  read(line: string): Progress
}

/** What all clients share: one streamed request, asked again without what the service refuses. */
export abstract class ModelClient implements LLMProvider {
  readonly name: string
  readonly countTokens = countTokens
  protected readonly refusals = new Refusals()
  protected readonly toolNames = new ToolNames()

  constructor(
    readonly config: ProviderConfig,
    protected readonly endpoint: Endpoint,
  ) {
    this.name = endpoint.name
    hideKey(config.apiKey) // services repeat it in their refusals
  }

  protected abstract body(messages: LLMMessage[], options: ChatOptions): Record<string, unknown>
  protected abstract reader(answer: Answer): AnswerReader

  async chat(messages: LLMMessage[], options: ChatOptions = {}): Promise<ChatResult> {
    for (;;) {
      this.toolNames.offer(options.tools ?? [])
      const body = this.refusals.withoutRefused(this.body(messages, options))
      try {
        return await this.ask(body, messages, options)
      } catch (error) {
        if (!this.refusals.learn(error, body)) throw error
      }
    }
  }

  async testConnection(): Promise<void> {
    await this.chat([{ role: 'user', content: '你好' }], { enableDeepThink: false, maxTokens: 64 })
  }

  /** What the model may answer, as far as its limit is known: the service's own default holds else. */
  protected maxTokens({ maxTokens = Infinity }: ChatOptions): number | undefined {
    const { answerLimit } = modelFacts(this.config.model)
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
    const earlierCalls = messages.flatMap((message) => message.tool_calls ?? [])
    return answer.result(this.config.model, new Set(earlierCalls.map(({ id }) => id)))
  }
}
