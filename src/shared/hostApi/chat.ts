import type { TokenUsage } from '../agent/usage'
import type { AnswerWith, OperationResult, Subscribe } from '../result'
import type { ModelChoice } from './models'

export interface AttachedFile {
  name: string
  /** A data URL. */
  base64: string
}

export interface AskedMessage {
  role: 'system' | 'user' | 'assistant'
  content: string
  files?: AttachedFile[]
}

export interface ChatRequest extends ModelChoice {
  messages: AskedMessage[]
}

/** What has come since the last piece of an answer. */
export interface AnswerPiece {
  /** The page's own name for the answer. */
  streamId: string
  content?: string
  thinking?: string
  /** What is waited for. */
  status?: string
}

type ChatAnswer = OperationResult<{
  content: string
  tokenUsage?: TokenUsage
  /** The model may write no more at once. */
  isCutShort?: boolean
}>

export interface ExportedMessage {
  role: string
  content: string
  timestamp?: number
}

export interface ChatApi {
  send(request: ChatRequest): Promise<ChatAnswer>
  /** The same, and each piece on its way. */
  sendStream(request: ChatRequest & { streamId: string }): Promise<ChatAnswer>
  stopStream(streamId: string): Promise<void>
  onPiece: Subscribe<[AnswerPiece]>
  /** What the user thinks of an answer is a lesson for later tasks. */
  sendFeedback(vote: {
    type: 'up' | 'down'
    content: string
    userId: string
    workspacePath?: string
    /** The lesson goes again. */
    isTakenBack?: boolean
  }): Promise<OperationResult>
  exportConversation(conversation: {
    id: string
    title: string
    messages: ExportedMessage[]
  }): Promise<AnswerWith<{ jsonPath: string; mdPath: string }>>
  /** `notes` tell what of the text isn't in the file, such as a picture. */
  genDocFromStream(
    content: string,
    title: string,
    format: string,
    subDir?: string,
  ): Promise<AnswerWith<{ path: string; name: string; size: number; mdPath: string; notes: string[] }>>
}

export interface DeepseekApi {
  newConversation(): Promise<OperationResult>
}
