import { explainModelFailure } from '../../llm/errors'
import { problemOf } from '../control/problems'

/** What failed, in a line that a user can act on. */
export function explainFailure(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error)
  return explainModelFailure(error) ?? `❌ 任务中断：${problemOf(message).summary}`
}
