import { exploreWorkspace, isNewProjectGoal, workspaceHasExistingProject } from '../classify/project'

/** What the workspace holds, for a goal that has to do with it. */
export async function buildWorkspaceSummary(goal: string, workspacePath: string): Promise<string> {
  if (!workspacePath) return ''
  if (isNewProjectGoal(goal) && !(await workspaceHasExistingProject(workspacePath))) return ''
  const summary = await exploreWorkspace(workspacePath)
  const heading =
    '【项目目录摘要·动手前参考，已包含完整项目结构，无需再逐个 file-list/file-read 探索整体结构】'
  return summary && `${heading}\n${summary}`
}
