import type { ClientErrorReport } from '../../../shared/hostApi/shell'
import { messageOf } from '../../../shared/result'
import { explainModelFailure } from '../../models/request/ModelError'
import { problemOf } from './questions/problemOf'

/** Describes an error in one line that helps the user to solve it. */
export function explainFailure(error: unknown): string {
  return explainModelFailure(error) ?? `❌ 任务中断：${problemOf(messageOf(error)).summary}`
}

/** Builds the error report for the developers. */
export function reportOfFailure(taskId: string, error: unknown): ClientErrorReport {
  return {
    level: 'error',
    source: 'desktop-main',
    scope: 'agent-task-exception',
    message: `任务异常: ${messageOf(error)}`,
    stack: error instanceof Error ? error.stack : undefined,
    meta: { taskId },
  }
}
