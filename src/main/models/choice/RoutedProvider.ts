/*
 * Presents a list of model clients as a single one. `chat` starts at `current` and goes round the
 * list once; the client that answers becomes `current`. The configuration and limits are read from
 * that client too, so they can change after a `chat`.
 */
import type {
  ChatOptions,
  ChatResult,
  LLMMessage,
  LLMProvider,
  OfferedTool,
  ProviderConfig,
} from '../request/types'
import { ModelError } from '../request/ModelError'

/** The "auto" choice: tries several models in turn, and keeps using the one that has answered. */
export class RoutedProvider implements LLMProvider {
  readonly name = 'auto'
  private current = 0

  /**
   * The type demands at least one client, so the fallback to the first one always exists.
   */
  constructor(private readonly providers: [LLMProvider, ...LLMProvider[]]) {}

  get config(): ProviderConfig {
    return this.provider.config
  }

  get contextLength(): number | undefined {
    return this.provider.contextLength
  }

  roomForMessages(tools: OfferedTool[]): number {
    return this.provider.roomForMessages?.(tools) ?? Infinity
  }

  private get provider(): LLMProvider {
    return this.providers[this.current] ?? this.providers[0]
  }

  async testConnection(): Promise<void> {
    await this.chat([{ role: 'user', content: '你好' }], { withoutReasoning: true, maxTokens: 64 })
  }

  async chat(messages: LLMMessage[], options: ChatOptions = {}): Promise<ChatResult> {
    let firstError: unknown
    for (let tried = 0; tried < this.providers.length; tried++) {
      // With three clients and `current` at 2, the order is 2, 0, 1.
      const at = (this.current + tried) % this.providers.length
      try {
        const result = await (this.providers[at] ?? this.providers[0]).chat(messages, options)
        this.current = at
        return result
      } catch (error) {
        const isStopped = error instanceof Error && error.name === 'AbortError'
        // Another model isn't asked after a timeout or a broken answer, because the first request
        // may already have cost something.
        const isPaid = error instanceof ModelError && (error.isMidAnswer || error.failure === 'timeout')
        if (isStopped || isPaid) throw error
        firstError ??= error
      }
    }
    throw firstError
  }
}
