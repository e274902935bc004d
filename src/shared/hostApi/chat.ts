import type { TokenUsage } from '../agent/usage'
import type { ResultWith, OperationResult, Subscribe } from '../result'
import type { ModelChoice } from './models'

export interface AttachedFile {
  name: string
  /** A data URL. */
  base64: string
}

export interface ChatRequestMessage {
  role: 'system' | 'user' | 'assistant'
  content: string
  files?: AttachedFile[]
}

export interface ChatRequest extends ModelChoice {
  messages: ChatRequestMessage[]
}

/** The text that has arrived since the last piece of an answer. */
export interface AnswerPiece {
  /** Identifies the answer; chosen by the page. */
  streamId: string
  content?: string
  thinking?: string
  /** What the answer is waiting for. */
  status?: string
}

type ChatAnswer = OperationResult<{
  content: string
  tokenUsage?: TokenUsage
  /** Why the service has ended the answer early, as a sentence for the user. */
  cutReason?: string
}>

export interface ExportedMessage {
  role: string
  content: string
  timestamp?: number
}

export interface ChatApi {
  send(request: ChatRequest): Promise<ChatAnswer>
  /** Like `send`, but also sends each piece of the answer to `onPiece`. */
  sendStream(request: ChatRequest & { streamId: string }): Promise<ChatAnswer>
  stopStream(streamId: string): Promise<void>
  onPiece: Subscribe<[AnswerPiece]>
  /** Rates an answer. The rating is stored as a lesson for later tasks. */
  sendFeedback(vote: {
    type: 'up' | 'down'
    content: string
    userId: string
    workspacePath?: string
    /** Deletes the lesson again. */
    isTakenBack?: boolean
  }): Promise<OperationResult>
  exportConversation(conversation: {
    id: string
    title: string
    messages: ExportedMessage[]
  }): Promise<ResultWith<{ jsonPath: string; mdPath: string }>>
  /**
   * Creates a document from a text of a conversation. `notes` list what the document lacks, such as a picture.
   */
  genDocFromStream(
    content: string,
    title: string,
    format: string,
    subDir?: string,
    conversationId?: string,
  ): Promise<ResultWith<{ path: string; name: string; size: number; mdPath: string; notes: string[] }>>
}

export interface DeepseekApi {
  newConversation(): Promise<OperationResult>
}
