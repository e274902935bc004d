import type { OperationResult } from '../result'
import type { ModelChoice } from './models'

export interface ChatRequest extends ModelChoice {
  messages: { role: 'system' | 'user' | 'assistant'; content: string }[]
}

export interface ExportedMessage {
  role: string
  content: string
  timestamp?: number
}

export interface ChatApi {
  send(request: ChatRequest): Promise<OperationResult<{ content: string }>>
  sendStream(request: ChatRequest): Promise<OperationResult<{ content: string }>>
  exportConversation(conversation: {
    id: string
    title: string
    messages: ExportedMessage[]
  }): Promise<{ success: true; jsonPath: string; mdPath: string } | { success: false; error: string }>
  genDocFromStream(
    content: string,
    title: string,
    format: string,
    subDir?: string,
  ): Promise<
    | { success: true; path: string; name: string; size: number; mdPath: string }
    | { success: false; error: string }
  >
}

export interface DeepseekApi {
  newConversation(): Promise<OperationResult>
}
