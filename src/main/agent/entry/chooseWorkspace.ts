import type { Workspace } from '../../../shared/hostApi/workspace'
import { documentsWorkspace } from '../../workspace/folders/defaultWorkspace'
import { isFolder } from '../../base/files/fileEntry'
import { expandHomePath } from '../../base/files/paths'
import type { HumanDecisionManager } from '../task/questions/HumanDecisionManager'
import { isOffLimits, canBeWorkspace } from '../../workspace/folders/pathRules'
import { foldersNamedIn } from './foldersNamedIn'

const timeoutMs = 300_000

/** Returns the chosen folder, or else the first one that the goal mentions. Undefined if the user must be asked. */
export function workspaceOfRequest(goal: string, chosen?: string): string | undefined {
  const folders = [chosen && expandHomePath(chosen), ...foldersNamedIn(goal)]
  return folders.find((folder) => folder && isFolder(folder) && !isOffLimits(folder))
}

/**
 * Asks the user for the task's folder. Without an answer, returns the documents folder, or undefined if the user had
 * chosen another one that can't be used.
 */
export async function askForWorkspace(
  decisionMgr: HumanDecisionManager,
  recentFolders: Workspace[],
  /** The folder that was chosen but can't be used. */
  refused?: string,
): Promise<string | undefined> {
  const usual = documentsWorkspace()
  const recent = recentFolders.map(({ path }) => path).filter((path) => isFolder(path) && !isOffLimits(path))
  const options = recent.length > 0 ? recent.slice(0, 6) : [usual]
  const deadline = Date.now() + timeoutMs
  let problem = refused && problemOf(refused)
  for (;;) {
    const answer = await decisionMgr.requestDecision({
      type: 'workspace',
      question: `${problem ? `⚠️ ${problem}\n` : '📂 '}这个任务要在哪个文件夹里进行？`,
      options,
      textInput: true,
      placeholder: '输入文件夹的完整路径',
      timeout: {
        ms: Math.max(deadline - Date.now(), 1),
        notice: refused ? `任务没有开始：${problemOf(refused)}` : `任务在默认文件夹里进行：${usual}`,
      },
    })
    if (answer.timedOut && refused) return undefined
    if (answer.answer.kind === 'aiDecides') return usual
    const typed = expandHomePath(answer.choiceText.trim())
    const chosen =
      options[answer.choiceIndex] ?? (isFolder(typed) ? undefined : offeredFolderIn(typed, options))
    if (chosen) return chosen
    if (isFolder(typed) && canBeWorkspace(typed)) return typed
    problem = problemOf(typed)
  }
}

const problemOf = (path: string): string =>
  isFolder(path) ? `不能在这个文件夹里进行任务：${path}` : `文件夹不存在：${path}`

/** Returns the longest offered path that the text contains, but not as the beginning of another path. */
function offeredFolderIn(text: string, options: string[]): string | undefined {
  return options
    .toSorted((a, b) => b.length - a.length)
    .find((path) =>
      text
        .split(path)
        .slice(1)
        .some((rest) => !/^[\w/\\.-]/.test(rest)),
    )
}
