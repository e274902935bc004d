import type { ChatOptions } from '../../models/request/types'
export type TaskCategory = 'doc-gen' | 'code-task' | 'tool-task' | 'qa'

/** What kind of task a goal is, and what follows from it. */
export interface ClassificationResult {
  category: TaskCategory
  /** A fraction from 0 to 1. */
  confidence: number
  /** Blank unless a document is the deliverable. */
  docParams: DocParams
  docSubType: string
  complexity: { level: number; reason: string; estimatedPipelineSteps: number; estimatedTimeMs: number }
  modification: ModificationIntent
  pipeline: { stages: string[]; enableQualityGate: boolean; enableAutoRetry: boolean }
  relatedToPrevious: boolean
}

export interface DocParams {
  type: string
  format: string
  length: string
  language: string
  tone: string
  audience: string
  isOutline: boolean
}

export type ModificationType =
  'chapter' | 'chapter-insert' | 'xlsx-append' | 'docx-to-xlsx' | 'format-convert' | 'none'

/** Whether and how a goal changes an earlier result. */
export interface ModificationIntent {
  type: ModificationType
  description: string
  targetSection?: string
  needsPreviousFile: boolean
  hasTableIntent?: boolean
  tableType?: 'markdown' | 'xlsx'
  suggestedColumns?: string[]
  newChapterTitle?: string
  insertAfter?: string
}

/** A finished task of the same conversation. */
export interface EarlierTask {
  goal: string
  files: { name: string; type: string }[]
}

export interface TaskClassifier {
  /** Never throws: a goal that cannot be classified counts as a question. */
  classify(
    goal: string,
    history?: EarlierTask[],
    onRetryWait?: ChatOptions['onRetryWait'],
  ): Promise<ClassificationResult>
}
