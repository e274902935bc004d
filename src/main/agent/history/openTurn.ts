import type { EarlierMessage, TaskRequestContext } from '../../../shared/agent/taskRequest'
import { characterLimitOf } from '../../models/request/characterLimitOf'
import type { LLMMessage } from '../../models/request/types'
import { AGENT_RULES } from '../prompts/agentRules'
import { CLOSING_RULES } from '../prompts/closingRules'
import type { AgentState } from '../task/state/AgentState'
import type { TaskRun } from '../task/TaskRun'
import { findNewFiles } from '../project/findNewFiles'
import { imagesAt, placesOf } from '../vision/visionContext'
import { fileTimes } from './closeTurn'
import { factsOfTask, isLastWorkspace } from './factsOfTask'
import { canBeWorkspace } from '../../workspace/folders/pathRules'
import { backupServiceIfAny } from '../../workspace/history/FileBackupService'
import type { UndoneChange } from '../../workspace/history/ChangeLog'
import { nameFiles } from './nameFiles'
import { type History, readHistory, withOutcomes } from './readHistory'

const maxGoalLength = 300
const interruptedNote = '上一个任务中断了，没有做完。'
const maxChangedFiles = 30

/**
 * Starts a turn: appends the user's message to the conversation. Earlier messages stay unchanged, so that services can
 * cache them. Changes since the last turn, and an `instruction` of the program, are added to the new message.
 */
export async function openTurn(run: TaskRun, given: AgentState, instruction = ''): Promise<AgentState> {
  const { task, services } = run
  const { earlierMessages = [], reply } = task.request.context
  const { conversationId, isResumed } = given
  const beganAt = Date.now()
  const attachments = attachmentsOf(task.request.context, run.attachedPaths)
  const earlierTasks = earlierMessages.flatMap(({ taskId }) => taskId ?? [])
  await task.record?.showOnly([...earlierTasks, task.pageTaskId])
  const said = [isResumed ? reply : given.goal, attachments].filter(Boolean).join('\n\n')
  const images = await imagesAt(given.visionImagePaths)
  const question = { said, ...(images.length > 0 && { images }) }
  const readTurn = (taskId: string) => services.turns.read(conversationId, taskId)
  const history = await readHistory(earlierMessages, readTurn, question)
  const { stoppedTasks } = history
  const state = { ...given, stoppedTasks, allowedPaths: openFoldersOf(given, history) }
  const { conversation } = task.turn ?? {}
  if (conversation) {
    // A role of the same team has worked before: continue its messages.
    const news = `轮到${run.assignment?.roleName}` // so that compaction keeps what each role has concluded
    const message: LLMMessage = { role: 'user', content: state.rolePrompt, news }
    const messages = [...withOutcomes(conversation), message]
    task.turn?.save(messages)
    return { ...state, messages }
  }
  const isReply = isResumed && reply !== undefined // the conversation already contains the role
  const words = isReply
    ? reply
    : `${isResumed ? continuePrompt(state.goal) : state.goal}\n\n${state.rolePrompt}`.trim()
  const changes = await changesSince(history, earlierMessages, state.workspacePath)
  const news = [!isResumed && stoppedTasks.length > 0 && interruptedNote, changes].filter(Boolean).join('\n')
  const facts = [
    attachments,
    placesOf(images),
    news,
    history.folder && '命令和相对路径又从工作区开始。',
    ...(await factsOfTask(state, history.messages, characterLimitOf(run.llmProvider))),
  ]
  const content = [words, instruction, ...facts].filter(Boolean).join('\n\n')
  const messages: LLMMessage[] = [
    { role: 'system', content: `${AGENT_RULES}\n\n${CLOSING_RULES}` },
    ...history.messages,
    { role: 'user', content, ...question, ...(news && { news }) },
  ]
  task.turn?.begin(
    messages.length - 1,
    earlierMessages.map(({ id }) => id),
    beganAt,
  )
  if (task.turn) task.turn.knownFiles = Object.keys(history.files)
  task.turn?.save(messages)
  return { ...state, messages }
}

/**
 * Returns the task's allowed folders and those that the user has allowed earlier in the conversation, so that they
 * needn't be asked again.
 */
function openFoldersOf({ workspacePath, allowedPaths }: AgentState, { openFolders }: History): string[] {
  const earlier = openFolders.filter((folder) => folder !== workspacePath && canBeWorkspace(folder))
  return [...new Set([...allowedPaths, ...earlier])]
}

/** Describes the attachments of the request. */
export function attachmentsOf(
  { conversationContext }: TaskRequestContext,
  attachedPaths: string[] = [],
): string {
  const places = attachedPaths.length > 0 && `附件已存为文件，需要时用工具读取：\n${attachedPaths.join('\n')}`
  return [places, conversationContext?.trim()].filter(Boolean).join('\n\n')
}

/** Names the goal, because the conversation may contain several interrupted tasks. */
const continuePrompt = (goal: string): string =>
  `【任务曾经中断，现在继续】${goal.slice(0, maxGoalLength)}\n\n已经成功的操作不要重做；当时启动的服务可能已经停止。`

/** Names the files whose changes the user has undone, by the goals of their turns. */
function undoneIn(said: EarlierMessage[], undone: readonly UndoneChange[], folder: string): string[] {
  return said.flatMap(({ taskId }, at) => {
    const paths = undone.filter((change) => change.taskId === taskId).map(({ path }) => path)
    if (taskId === undefined || paths.length === 0) return []
    const { said: goal, content = '' } = said[at - 1] ?? {}
    const files = nameFiles([...new Set(paths)], folder, maxChangedFiles)
    return `用户撤销了你做「${(goal ?? content).trim().slice(0, 40)}」时的改动，它们已经不在了，需要时重新读取：${files}`
  })
}

/** Tells what others have changed since the model's last turn: undone changes, changed files, and new ones. */
async function changesSince(history: History, said: EarlierMessage[], folder: string): Promise<string> {
  const { files, endedAt, toldAt, messages } = history
  const now = await fileTimes(Object.keys(files))
  const allUndone = toldAt === undefined ? [] : ((await backupServiceIfAny()?.undoneSince(toldAt)) ?? [])
  const undone = allUndone.filter((change) => said.some(({ taskId }) => taskId === change.taskId))
  const isTold = (path: string) => undone.some((change) => change.path === path)
  const known = Object.keys(files).filter((path) => now[path] !== files[path] && !isTold(path))
  const isKnownPlace = endedAt !== undefined && isLastWorkspace(folder, messages)
  const others = isKnownPlace ? await findNewFiles(folder, endedAt) : []
  const changed = [...new Set([...known, ...others.filter((path) => !(path in files) && !isTold(path))])]
  const [gone, there] = [true, false].map((isGone) =>
    changed.filter((path) => (now[path] === null) === isGone),
  ) as [string[], string[]]
  return [
    ...undoneIn(said, undone, folder),
    there.length > 0 &&
      `你上次工作之后，这些文件有了变化，或是新的，需要时读取：${nameFiles(there, folder, maxChangedFiles)}`,
    gone.length > 0 && `你上次工作之后，这些文件不在了：${nameFiles(gone, folder, maxChangedFiles)}`,
  ]
    .filter(Boolean)
    .join('\n')
}
