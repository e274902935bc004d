import type { ModelChoice } from '../../../shared/hostApi/models'
import type { TokenUsage } from '../../../shared/agent/usage'
import type { JsonRecord } from '../../../shared/record'
import type { RetryWait } from './ModelError'

/** A client for one model. */
export interface LLMProvider {
  readonly name: string
  readonly config: ProviderConfig
  /** How many tokens the model takes at once; undefined if unknown. */
  readonly contextLength?: number
  /** Sends messages to the model. Without a `signal`, the call is aborted when the running task stops. */
  chat(messages: LLMMessage[], options?: ChatOptions): Promise<ChatResult>
  /** Returns how many tokens are left for messages besides these tools; Infinity or undefined if unknown. */
  roomForMessages?(tools: OfferedTool[]): number
  /** Throws if the model doesn't answer. */
  testConnection(): Promise<void>
}

export interface ProviderConfig {
  apiKey: string
  baseUrl: string
  model: string
  /** Properties that the user has set for the model. They take precedence over those that the program knows. */
  facts?: ModelChoice['facts']
  /** How often a request is repeated. It is only repeated if nothing of the answer has arrived. */
  maxRetries: number
  /**
   * The maximum time without any sign of life, in milliseconds. It must be long: many models send nothing while they
   * think, and some services send a call only when it is complete.
   */
  timeoutMs: number
  /** Whether images are sent as attachments of the request or as blocks inside the messages. */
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
  /** The model's thinking in this answer. */
  thinking?: Thinking
  /** The text in this message that the user has written. Everything else was added by the program. */
  said?: string
  /**
   * That the last turn was interrupted, what others have changed since, or which role of a team has its turn. It stays
   * true when the rest is dropped.
   */
  news?: string
  /** The answer was stopped or lost its connection after this text. */
  isBrokenOff?: true
  /** A reply to the program's question how the turn ends. The user is shown the answer before it. */
  isAside?: true
  /** For the result of a tool call: the files that the call has changed. */
  changed?: string[]
  /** Set if the message replaces a longer conversation. Earlier versions of the program read only this field. */
  summary?: ConversationSummary
  /** The same in its order. Undefined if an earlier version has stored the message. */
  exchanges?: Exchange[]
  /** What the model has written down for itself, in a message that replaces a longer conversation. */
  notes?: string
  /** Images that belong to the message. They are sent with it in every request if the model supports images. */
  images?: ShownImage[]
}

/** What is kept of messages that were compacted. */
export interface ConversationSummary {
  /** The texts that the user has written, whole. */
  said: string[]
  /** The model's answer. If it has none yet, everything that the model has said during the work. */
  done: string[]
}

/** What is kept of a message of the user and the work on it. */
export interface Exchange extends ConversationSummary {
  /** The files that were changed. */
  changed?: string[]
}

/** The image file that the model was shown. The time and the digest reveal whether the file was replaced since. */
export interface ShownImage {
  path: string
  mtimeMs: number
  /** Undefined if an earlier version has stored the message. */
  digest?: string
}

/** The model's thinking in an answer, in the form in which its service wants it back with the answer. */
export interface Thinking {
  /** Identifies the service and model that may receive it. */
  returnsTo?: string
  /** Fields of the message, such as `reasoning_content`. */
  fields?: JsonRecord
  /** Thinking that stood between `<think>` tags at the beginning of the text. */
  tagged?: string
  /** The order of an answer with signed thinking, which must come back in its place. */
  parts?: AnswerPart[]
  /** Identifies the conversation before the answer, if the signature is only valid after the same one. */
  follows?: string
}

/** A number of characters of the answer's text, its next call, or thinking as the service has signed it. */
export type AnswerPart = { text: number } | { call: true } | { signed: JsonRecord }

export interface ToolCall {
  id: string
  type: 'function'
  function: {
    name: string
    /** JSON text as written by the model. */
    arguments: string
  }
  /** Data that the service requires again with the call. */
  extra?: unknown
  /** Identifies the service and model that may receive `extra`. */
  returnsTo?: string
  /** The model has written the call into its answer text. */
  isWritten?: true
}

/** A piece of a tool call while it is streamed. */
export interface ToolCallPiece {
  /** The index of the call within the answer. */
  index: number
  id: string
  name: string
  arguments: string
  extra?: unknown
}

/** The description of a tool for the model. `ToolDefinition` of the registry is compatible. */
export interface OfferedTool {
  name: string
  description: string
  input_schema: object
  /** The MCP server that offers the tool. */
  server?: string
}

export interface ChatOptions {
  temperature?: number
  /** Limited to the model's maximum, and omitted if that is unknown. */
  maxTokens?: number
  signal?: AbortSignal
  /** Turns off the model's reasoning, if the service supports that. */
  withoutReasoning?: true
  /** Receives each new piece of the answer. */
  onStream?: (delta: string) => void
  /** Receives each new piece of the reasoning. */
  onThinking?: (delta: string) => void
  /** Receives the name of a tool as soon as the model begins to write a call, which may take long. */
  onToolCall?: (name: string) => void
  /** Receives each new piece of a tool call. */
  onToolCallPiece?: (piece: ToolCallPiece) => void
  /** Called every second while the request waits to be repeated. */
  onRetryWait?: (wait: RetryWait) => void
  tools?: OfferedTool[]
  /** Receives the MCP servers whose tools were left out, because the service doesn't take as many. */
  onMissingServers?: (servers: string[]) => void
  tool_choice?: 'auto' | 'none' | 'required'
  responseFormat?: { type: 'json_object' }
}

export interface ChatResult {
  content: string
  reasoningContent?: string
  /** Must be stored with the answer, so that later requests return it to the service. */
  thinking?: Thinking
  toolCalls: ToolCall[]
  tokenUsage?: TokenUsage
  modelName: string
  finishReason: string
  /** The model doesn't support tool calls, so it was told to write them at the end of its answer. */
  hasToolsInText?: boolean
}
