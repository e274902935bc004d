/*
 * Joins what a task's model is told at the start: its role, the folders and machine, the project,
 * earlier experience and the rules for the work. The sources that have to be awaited are started
 * together, and the other sections are computed directly. A section without content is an empty
 * value and is dropped before the joining. Whether the goal only asks something decides both the
 * rules and the flag for taking up earlier work.
 */
import { platform, userInfo } from 'node:os'
import { basename } from 'node:path'
import { isSubPath } from '../../base/files/paths'
import { getAppRoot, homeFolder } from '../../base/program/appFolders'
import { classifyTask } from '../classify/classifyTask'
import { onlyAsks } from '../../../shared/goals/onlyAsks'
import { buildExpertRole } from '../project/buildExpertRole'
import { buildGoalFilePreview } from '../project/buildGoalFilePreview'
import { exploreProjectContext } from '../project/exploreProjectContext'
import { goalMemory } from '../memory/GoalMemory'
import { memoryService } from '../memory/MemoryService'
import type { AgentState } from '../task/state/AgentState'
import { buildTaskCategoryGuide } from './guides/taskCategoryGuide'
import { BUG_FIX_PROCEDURE, loopPrinciples } from './loopPrinciples'

const lessons = 4

/**
 * What the model has to know of a task beside the standing rules and the conversation. Nothing in it changes while the
 * task goes on: so services need not read the conversation behind it again.
 */
export async function buildLoopSystemPrompt(task: AgentState): Promise<string> {
  const { goal, workspacePath, allowedPaths, conversationId, visionDesignSpec } = task
  const mayTakeUpWork = conversationId !== '' && !onlyAsks(goal)
  // If one of these calls rejects, the whole prompt fails. Without a workspace no preview is
  // attempted.
  const [structure, preview, experience, unfinished] = await Promise.all([
    exploreProjectContext(workspacePath),
    workspacePath ? buildGoalFilePreview(goal, workspacePath, allowedPaths) : '',
    memoryService.buildMemoryContext(goal, workspacePath, lessons),
    goalMemory.buildRecoveryContext({ goal, workspacePath, conversationId }, mayTakeUpWork),
  ])
  // The order here is the order in the prompt. `&&` keeps the remark behind the preview from
  // standing alone when there is no preview.
  const sections = [
    buildExpertRole(goal, workspacePath),
    writableFolders(workspacePath, allowedPaths),
    machineFacts(),
    structure,
    preview && `${preview}\n（以上是任务开始时的内容；你改过的文件以改后的内容为准。）`,
    visionDesignSpec && `参考图的设计说明：\n${visionDesignSpec}`,
    experience,
    unfinished,
    ...howToWork(task),
  ]
  return sections.filter(Boolean).join('\n\n')
}

/**
 * The order of the checks matters: a mere question gets the rules for answers even if
 * `mayEndInWords` is set. Only the last case adds the guide of the category and, for a bug, the
 * procedure.
 */
function howToWork({ category, complexityLevel, goal, mayEndInWords }: AgentState): string[] {
  if (onlyAsks(goal)) return [loopPrinciples('answer')]
  if (mayEndInWords) return [loopPrinciples('words or work')]
  return [
    loopPrinciples('work'),
    buildTaskCategoryGuide(category, complexityLevel, goal),
    classifyTask(goal).type === 'bug-fix' ? BUG_FIX_PROCEDURE : '',
  ]
}

function writableFolders(workspacePath: string, allowedPaths: string[]): string {
  // A set keeps the first place of each path: workspace `/a` with allowed `/a` and `/b` gives
  // `/a`, marked as the workspace, then `/b`. An empty workspace path is removed.
  const folders = [...new Set([workspacePath, ...allowedPaths].filter(Boolean))]
  const list = folders.map((folder) => `- ${folder}${folder === workspacePath ? '（工作区）' : ''}`)
  const own = getAppRoot()
  // Without a known app folder or a workspace this is false, and the filter below drops the
  // warning.
  const isOwn = own !== undefined && workspacePath !== '' && isSubPath(own, workspacePath)
  return [
    '本次任务可写目录（工作区 + 输入框指定，均可直接读写）：',
    ...(list.length > 0 ? list : ['- （无可用目录）']),
    isOwn &&
      `⚠️ 当前工作区是应用自身目录（${basename(own)}），禁止修改其代码。若目标项目在其他位置，请在任务描述中直接给出目标项目的绝对路径（例如 ${homeFolder()}/Desktop/my-app）。`,
    '注意：shell 中 `cd <目录> && ...` 会在本次任务中持久化——cd 后，后续 file-read/file-write 等相对路径与再次执行的 shell 命令都默认基于 cd 后的目录；回到工作区根需显式 cd。',
  ]
    .filter(Boolean)
    .join('\n')
}

/**
 * If the system knows no user name, the last part of the home folder stands in: `/home/li` gives
 * `li`.
 */
function machineFacts(): string {
  const home = homeFolder()
  const today = new Date().toLocaleDateString('zh-CN')
  return `当前系统用户名：${userName() ?? basename(home)}；用户家目录：${home}（路径里不要使用 username 等占位符）
操作系统：${platform()}；今天：${today}`
}

function userName(): string | undefined {
  try {
    return userInfo().username
  } catch {
    return undefined // in a container the user may have no account
  }
}
