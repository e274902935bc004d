import type { OperationResult, Subscribe } from '../result'

/** A document, image or file that a task or a chat export produced. */
export interface ArtifactInfo {
  name: string
  path: string
  type: string
  html: string
  size: number
  conversationId: string
}

export interface ArtifactApi {
  /** Returns the content of an office or PDF file as Markdown. */
  readText(path: string): Promise<OperationResult<string>>
  onGenerated: Subscribe<[ArtifactInfo]>
}

export interface DocxPreviewUpdate {
  title: string
  html: string
  docxPath: string
  size: number
  source: 'agent' | 'auto-export' | 'auto-gen'
}

export interface DocxApi {
  onPreviewUpdate: Subscribe<[DocxPreviewUpdate]>
}
