import type {
  ChatOptions,
  ChatResult,
  LLMMessage,
  LLMProvider,
  OfferedTool,
  ProviderConfig,
} from '../request/types'
import { estimateTokens } from '../../../shared/models/estimateTokens'

/** The "auto" choice: tries the models in turn, and stays with the one that answered. */
export class RoutedProvider implements LLMProvider {
  readonly name = 'auto'
  readonly countTokens = estimateTokens
  private current = 0

  constructor(private readonly providers: [LLMProvider, ...LLMProvider[]]) {}

  get config(): ProviderConfig {
    return this.provider.config
  }

  roomForMessages(tools: OfferedTool[]): number {
    return this.provider.roomForMessages?.(tools) ?? Infinity
  }

  private get provider(): LLMProvider {
    return this.providers[this.current] ?? this.providers[0]
  }

  async testConnection(): Promise<void> {
    await this.chat([{ role: 'user', content: '你好' }], { enableDeepThink: false, maxTokens: 64 })
  }

  async chat(messages: LLMMessage[], options: ChatOptions = {}): Promise<ChatResult> {
    let firstError: unknown
    for (let tried = 0; tried < this.providers.length; tried++) {
      const at = (this.current + tried) % this.providers.length
      let begun = false
      const noting = (report?: (piece: string) => void) => (piece: string) => {
        begun = true
        report?.(piece)
      }
      try {
        const result = await (this.providers[at] ?? this.providers[0]).chat(messages, {
          ...options,
          onStream: noting(options.onStream),
          onThinking: noting(options.onThinking),
        })
        this.current = at
        return result
      } catch (error) {
        // Another model would begin anew behind a text that the user already sees.
        if (begun || (error instanceof Error && error.name === 'AbortError')) throw error
        firstError ??= error
      }
    }
    throw firstError
  }
}
