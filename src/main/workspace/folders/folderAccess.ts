import { dirname } from 'node:path'
import { isAccessRefused, type WithFolderGrantRetry } from './folderGrant'
import type { PathUse } from './pathRules'

/** Closes the question before the tool call reaches its own time limit of 90 s. */
const QUESTION_MS = 60_000

/** The folders for which a task has asked the user. Each promise settles once the user has answered. */
export type FolderQuestions = Map<string, Promise<void>>

export type FolderAccess = <Answer>(
  file: { path: string; use: PathUse; asked?: FolderQuestions },
  action: () => Promise<Answer>,
) => Promise<Answer>

/** Asks the user for access when the system denies it, once per folder and task. */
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
