import type { OperationResult } from '../result'

/** Something that the agent has learnt from its tasks. */
export interface Lesson {
  id: string
  category: 'error-pattern' | 'best-practice' | 'tool-usage' | 'user-preference'
  summary: string
  detail?: string
  /** The workspace in which it was learnt. */
  workspacePath?: string
  /** When it was last learnt, as an ISO time. */
  createdAt: string
  /** How often it was learnt. */
  hitCount: number
}

export interface MemoryApi {
  /** Returns the lessons from the user's own tasks. */
  listLessons(userId: string): Promise<OperationResult<Lesson[]>>
  /** Returns how many lessons were deleted. */
  deleteLessons(ids: string[]): Promise<OperationResult<{ removed: number }>>
  /** Deletes everything that the agent remembers of a user's tasks. */
  forgetUser(userId: string): Promise<void>
}
