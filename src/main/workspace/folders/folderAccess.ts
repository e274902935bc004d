import { dirname } from 'node:path'
import type { WithFolderGrantRetry } from './folderGrant'
import type { PathUse } from './pathRules'

/** A tool's call ends after 90 s, so its question must close before. */
const QUESTION_MS = 60_000

export type FolderAccess = <Answer>(
  file: { path: string; use: PathUse; taskId?: string },
  action: () => Promise<Answer>,
) => Promise<Answer>

/** Asks the user for access when the system refuses it, once for each folder of a task. */
export function createFolderAccess(withGrant: WithFolderGrantRetry): FolderAccess {
  const questions = new Map<string, Promise<void>>()
  return async ({ path, use, taskId = '' }, action) => {
    try {
      return await action()
    } catch (error) {
      if (!['EACCES', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error
    }
    const about = `${taskId} ${dirname(path)}`
    const asked = questions.get(about)
    if (asked) {
      await asked
      return action()
    }
    const reason = use === 'read' ? '读取文件时需要访问该文件夹' : '写入文件时需要访问该文件夹'
    const question = withGrant(reason, path, action, AbortSignal.timeout(QUESTION_MS))
    const answered = () => {}
    questions.set(about, question.then(answered, answered))
    return question
  }
}
