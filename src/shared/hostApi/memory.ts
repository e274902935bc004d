import type { OperationResult } from '../result'

/** What the agent has learnt from its tasks. */
export interface Lesson {
  id: string
  category: 'error-pattern' | 'best-practice' | 'tool-usage' | 'user-preference'
  summary: string
  detail?: string
  /** In which it was learnt. */
  workspacePath?: string
  /** When it was last learnt, an ISO time. */
  createdAt: string
  /** How often it was learnt. */
  hitCount: number
}

export interface MemoryApi {
  /** Those of the user's own tasks. */
  listLessons(userId: string): Promise<OperationResult<Lesson[]>>
  /** Answers how many there were. */
  deleteLessons(ids: string[]): Promise<OperationResult<{ removed: number }>>
}
