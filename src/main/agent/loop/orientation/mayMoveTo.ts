import { isSubPath } from '../../../base/files/paths'
import { isPathAllowed, mayBeWorkedIn } from '../../../workspace/folders/pathRules'
import { isMetaOrLogDir } from '../../../workspace/locate/isMetaOrLogDir'
import { isProject } from '../../../workspace/locate/searchProjectRootDeterministically'
import { foldersNamedIn } from '../../entry/foldersNamedIn'
import type { LoopRun } from '../LoopRun'

const answerMs = 180_000

/** `refused` by the user, who is asked no second time. */
type Consent = 'yes' | 'no' | 'refused'

/** Whether the work may move into a folder that a model has named. Where the user has not pointed there, they are asked. */
export async function mayMoveTo(
  folder: string,
  { task, decisionMgr }: Pick<LoopRun, 'task' | 'decisionMgr'>,
): Promise<Consent> {
  const { workspacePath, allowedPaths, goal } = task
  if (!mayBeWorkedIn(folder)) return 'no'
  if (isPathAllowed(folder, workspacePath, allowedPaths)) return 'yes'
  if (foldersNamedIn(goal).some((named) => isSubPath(named, folder))) return 'yes'
  if (isMetaOrLogDir(workspacePath) && (await isProject(folder))) return 'yes'
  const answer = await decisionMgr.requestDecision({
    type: 'workspace',
    question: `📂 任务似乎需要在工作区之外的这个项目里进行，允许读取和修改它吗？\n${folder}`,
    options: ['允许', '不允许'],
    timeout: { ms: answerMs, notice: `任务不进入 ${folder}` },
  })
  return answer.choiceIndex === 0 ? 'yes' : 'refused'
}
