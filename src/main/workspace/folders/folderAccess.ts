import { dirname } from 'node:path'
import { isAccessRefused, type WithFolderGrantRetry } from './folderGrant'
import type { PathUse } from './pathRules'

/** A tool's call ends after 90 s, so its question must close before. */
const QUESTION_MS = 60_000

/** The folders for which a task has asked, each with its question, which settles when it is answered. */
export type FolderQuestions = Map<string, Promise<void>>

export type FolderAccess = <Answer>(
  file: { path: string; use: PathUse; asked?: FolderQuestions },
  action: () => Promise<Answer>,
) => Promise<Answer>

/** Asks the user for access when the system refuses it, once for each folder of a task. */
export function createFolderAccess(withGrant: WithFolderGrantRetry): FolderAccess {
  return async ({ path, use, asked = new Map() }, action) => {
    try {
      return await action()
    } catch (error) {
      if (!isAccessRefused(error)) throw error
    }
    const folder = dirname(path)
    if (asked.has(folder)) {
      await asked.get(folder)
      return action()
    }
    const reason = use === 'read' ? '读取文件时需要访问该文件夹' : '写入文件时需要访问该文件夹'
    const question = withGrant(reason, path, action, AbortSignal.timeout(QUESTION_MS))
    const answered = () => {}
    asked.set(folder, question.then(answered, answered))
    return question
  }
}
