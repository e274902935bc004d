import type { ModelChoice } from '../../../shared/hostApi/models'
import type { TokenUsage } from '../../../shared/agent/usage'
import type { RetryWait } from './ModelError'

/** A model client. */
export interface LLMProvider {
  readonly name: string
  readonly config: ProviderConfig
  /** Without a `signal` the call ends with the running task. */
  chat(messages: LLMMessage[], options?: ChatOptions): Promise<ChatResult>
  countTokens(text: string): number
  /** How many tokens the messages of a request may take beside these tools; Infinity or no answer while that is unknown. */
  roomForMessages?(tools: OfferedTool[]): number
  /** Throws when the model does not answer. */
  testConnection(): Promise<void>
}

export interface ProviderConfig {
  apiKey: string
  baseUrl: string
  model: string
  /** What the user says of the model: it counts before what the program knows. */
  facts?: ModelChoice['facts']
  /** Repeated requests after the first, each only before anything of the answer has arrived. */
  maxRetries: number
  /** Milliseconds to the first piece of the answer. */
  timeoutMs: number
  /** Images travel as attachments of the request, or as blocks inside the messages. */
  visionTransport: 'files-field' | 'content-array'
}

interface TextBlock {
  type: 'text'
  text: string
}

export interface ImageBlock {
  type: 'image_url'
  /** A data URL. */
  image_url: { url: string }
}

export type ContentBlock = TextBlock | ImageBlock

export interface LLMMessage {
  role: 'system' | 'user' | 'assistant' | 'tool'
  content: string | ContentBlock[]
  /** Sent in place of `content`; never stored. */
  contentBlocks?: ContentBlock[]
  tool_calls?: ToolCall[]
  tool_call_id?: string
  name?: string
  /** The user's own words in it. The rest of the message, or all of it, is the program's. */
  said?: string
  /** The answer was stopped, or its connection broke, after these words. */
  isBrokenOff?: true
  /** It replies to the program's question how the turn ends. The user reads the answer before it. */
  isAside?: true
  /** For the result of a tool call: the files that the call changed. */
  changed?: string[]
  /** Of a message that stands for a longer conversation. */
  summary?: ConversationSummary
  /** Images that belong to it. A model that can see gets them with the message, in every request. */
  images?: ShownImage[]
}

/** What is left of messages that went into a compaction. */
export interface ConversationSummary {
  /** The user's own words. */
  said: string[]
  /** What the model has answered and changed, in its own words. */
  done: string[]
}

/** An image file as it was when the model was shown it: another picture may take its place. */
export interface ShownImage {
  path: string
  mtimeMs: number
}

export interface ToolCall {
  id: string
  type: 'function'
  function: {
    name: string
    /** JSON text, as the model wrote it. */
    arguments: string
  }
  /** The reasoning before the call, for services that want to see it again. */
  reasoning?: string
  /** What else the service wants to see again beside the call. */
  extra?: unknown
  /** The service and model for which these two are meant. */
  returnsTo?: string
  /** The model has written it into its answer. */
  isWritten?: true
}

/** A stretch of a tool call, as it comes. */
export interface ToolCallPiece {
  /** Which of the answer's calls. */
  index: number
  id: string
  name: string
  arguments: string
  extra?: unknown
}

/** What a model is told of a tool; the registry's `ToolDefinition` fits. */
export interface OfferedTool {
  name: string
  description: string
  input_schema: object
}

export interface ChatOptions {
  temperature?: number
  /** Capped by the model's limit, and left out when that is unknown. */
  maxTokens?: number
  signal?: AbortSignal
  enableDeepThink?: boolean
  stream?: boolean
  /** Gets each new piece of the answer. */
  onStream?: (delta: string) => void
  /** Gets each new piece of the reasoning. */
  onThinking?: (delta: string) => void
  /** Gets a tool's name as soon as the model begins to write a call of it, which may take long. */
  onToolCall?: (name: string) => void
  /** Gets each new piece of a tool call. */
  onToolCallPiece?: (piece: ToolCallPiece) => void
  /** Called once a second while the request waits to be repeated. */
  onRetryWait?: (wait: RetryWait) => void
  tools?: OfferedTool[]
  tool_choice?: 'auto' | 'none' | 'required'
  responseFormat?: { type: 'json_object' }
  concise?: boolean
}

export interface ChatResult {
  content: string
  reasoningContent?: string
  toolCalls: ToolCall[]
  tokenUsage?: ReportedUsage
  modelName: string
  finishReason: string
  /** The model knows no tool calls: it was shown how to write them at the end of its answer. */
  hasToolsInText?: boolean
}

export interface ReportedUsage extends TokenUsage {
  /** The total counts all calls so far, not this one alone. */
  cumulativeTotal?: boolean
}
