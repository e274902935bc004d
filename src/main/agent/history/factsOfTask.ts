import { platform, userInfo } from 'node:os'
import { basename } from 'node:path'
import { isSubPath } from '../../base/files/paths'
import { USER_SHELL } from '../../base/processes/userShell'
import { getAppRoot, homeFolder } from '../../base/program/appFolders'
import { textOf } from '../../models/request/messageContent'
import type { LLMMessage } from '../../models/request/types'
import { goalMemory } from '../memory/GoalMemory'
import { memoryService } from '../memory/MemoryService'
import { projectMemory } from '../memory/ProjectMemory'
import { buildGoalFilePreview } from '../project/buildGoalFilePreview'
import { exploreProjectContext } from '../project/exploreProjectContext'
import type { AgentState } from '../task/state/AgentState'
import { mayRunChecks } from '../task/state/mayRunChecks'
import { isCommittedByProgram } from '../outcome/isCommittedByProgram'

const foldersTitle = '可以写入的目录：'
const roleTitle = '【你的角色设定（必须严格遵守）】'
const memoriesTitle = '【用户的长期记忆】'

/**
 * Returns facts about a task for the model: general instructions of the user, the folders and their contents. Facts
 * that the conversation already contains unchanged are left out; the first line of a fact identifies it. `room` is the
 * number of characters that the model can read.
 */
export async function factsOfTask(
  task: AgentState,
  history: readonly LLMMessage[] = [],
  room = Infinity,
): Promise<string[]> {
  const { goal, workspacePath, allowedPaths, conversationId, visionDesignSpec, skillGuide } = task
  const { userId = '' } = task.request
  const userTexts = history.filter(({ role }) => role === 'user').map(textOf)
  const latest = (title: string) => userTexts.findLast((text) => text.includes(title)) ?? ''
  const isKnownList = (list: string) => {
    const known = latest(list.split('\n', 1)[0]!)
    return list.split('\n').every((line) => known.includes(line))
  }
  const isNewPlace = !isLastWorkspace(workspacePath, history)
  const [structure, preview, isChecked, isCommitted, experience, unfinished, projects] = await Promise.all([
    isNewPlace ? exploreProjectContext(workspacePath) : '',
    workspacePath ? buildGoalFilePreview(goal, workspacePath, allowedPaths, room / 4) : '',
    workspacePath === '' || mayRunChecks(workspacePath, task),
    isCommittedByProgram(workspacePath),
    isNewPlace ? memoryService.buildMemoryContext({ userId, workspacePath }) : '', // the conversation itself contains what was learnt here since
    history.length === 0 ? goalMemory.buildRecoveryContext({ userId, workspacePath, conversationId }) : '',
    projectMemory.projectsNamedIn(goal, { userId, workspacePath }),
  ])
  const noLonger = (title: string) => latest(title) && `${title}\n没有了，以前的不再适用。`
  const facts = [
    roleOf(task) || noLonger(roleTitle),
    memoriesOf(task) || (task.request.memories && noLonger(memoriesTitle)), // undefined if they couldn't be read
    isKnownList(skillGuide) ? '' : skillGuide,
    writableFolders(workspacePath, allowedPaths),
    machineFacts(),
    !isChecked && untrusted,
    isCommitted && commits,
    structure,
    projects,
    preview,
    visionDesignSpec && `参考图的设计说明：\n${visionDesignSpec}`,
    experience,
    unfinished,
  ]
  // A list from which the last entry was deleted is the beginning of the former one, so compare with its end.
  const isKnown = (fact: string) => `${latest(fact.split('\n', 1)[0]!)}\n\n`.includes(`${fact}\n\n`)
  return facts.filter((fact): fact is string => !!fact && !isKnown(fact))
}

const untrusted =
  '用户还没有信任这个文件夹：程序不会自动运行项目自带的构建、测试和代码检查。改了代码后，需要哪项检查就用命令运行。'

const commits =
  '这里是 git 仓库：改了代码并通过检查后，程序会在收尾时提交你改动的全部文件（不推送）。用户不要提交时，在 task_complete 里带上 skipCommit。你自己提交了，程序就不再提交。'

/** Whether the conversation last named this folder as the workspace. */
export function isLastWorkspace(folder: string, history: readonly LLMMessage[]): boolean {
  const message = history.findLast((one) => one.role === 'user' && textOf(one).includes(foldersTitle))
  return message !== undefined && textOf(message).includes(workspaceLine(folder))
}

/** Returns the user's general instructions, which apply to every turn. */
export const instructionsOf = (task: AgentState): string[] => [roleOf(task), memoriesOf(task)].filter(Boolean)

function roleOf({ request }: AgentState): string {
  const role = request.agentSystemPrompt?.trim()
  return role ? `${roleTitle}\n${role}` : ''
}

function memoriesOf({ request: { memories = [] } }: AgentState): string {
  const known = memories.map(({ title, content }) => `- ${title && `[${title}] `}${content}`)
  return known.length > 0 ? [memoriesTitle, '（只有最近一次列出的有效）', ...known].join('\n') : ''
}

const workspaceLine = (folder: string) => `- ${folder}（工作区）`

function writableFolders(workspacePath: string, allowedPaths: string[]): string {
  const folders = [...new Set([workspacePath, ...allowedPaths].filter(Boolean))]
  const list = folders.map((folder) => (folder === workspacePath ? workspaceLine(folder) : `- ${folder}`))
  const own = getAppRoot()
  const isOwn = own !== undefined && workspacePath !== '' && isSubPath(own, workspacePath)
  if (workspacePath === '')
    return '还没有选定工作区。读写文件、运行命令时直接用相对路径：第一次用到时，程序会请用户选文件夹。'
  return [
    foldersTitle,
    ...(list.length > 0 ? list : ['- （没有）']),
    isOwn &&
      `⚠️ 工作区是 Quorvel 自身的目录（${basename(own)}），不能修改它的代码。目标项目在别处时，请用户给出它的绝对路径。`,
    '命令里的 cd 在整个任务中有效：之后的相对路径都从那里算起。',
  ]
    .filter(Boolean)
    .join('\n')
}

function machineFacts(): string {
  const home = homeFolder()
  const today = new Date().toLocaleDateString('zh-CN')
  const shell =
    platform() === 'win32'
      ? `，命令由 ${basename(USER_SHELL)} 执行，其中只有双引号算引号，引号里不能换行`
      : ''
  return `操作系统：${platform()}${shell}；用户：${userName() ?? basename(home)}；家目录：${home}；今天：${today}`
}

function userName(): string | undefined {
  try {
    return userInfo().username
  } catch {
    return undefined // users in a container may have no account
  }
}
