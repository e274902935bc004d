import type { TaskRequestContext } from '../../../shared/agent/taskRequest'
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
import { type History, readHistory } from './readHistory'

const maxGoalLength = 300
const interruptedNote = '（上一个任务中断了，没有做完。）'
const maxChangedFiles = 30

/**
 * Starts a turn: appends the user's message to the conversation. Earlier messages stay unchanged, so that services can
 * cache them. Changes since the last turn, and an `instruction` of the program, are added to the new message.
 */
export async function openTurn(run: TaskRun, given: AgentState, instruction = ''): Promise<AgentState> {
  const { task, services } = run
  const { earlierMessages = [], reply } = task.request.context
  const { conversationId, isResumed } = given
  const attachments = attachmentsOf(task.request.context, run.attachedPaths)
  const history = await readHistory(earlierMessages, (taskId) => services.turns.read(conversationId, taskId))
  const state = { ...given, allowedPaths: openFoldersOf(given, history) }
  const said = [isResumed ? reply : state.goal, attachments].filter(Boolean).join('\n\n')
  const words = isResumed ? reply || continuePrompt(state.goal) : state.rolePrompt || state.goal
  const images = await imagesAt(state.visionImagePaths)
  const facts = [
    attachments,
    placesOf(images),
    !isResumed && history.isBrokenOff && interruptedNote,
    await changesSince(history, state.workspacePath),
    history.folder && '命令和相对路径又从工作区开始。',
    ...(await factsOfTask(state, history.messages, characterLimitOf(run.llmProvider))),
  ]
  const content = [words, instruction, ...facts].filter(Boolean).join('\n\n')
  const messages: LLMMessage[] = [
    { role: 'system', content: `${AGENT_RULES}\n\n${CLOSING_RULES}` },
    ...history.messages,
    { role: 'user', content, said, ...(images.length > 0 && { images }) },
  ]
  task.turn?.begin(
    messages.length - 1,
    earlierMessages.map(({ id }) => id),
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

/** Lists files that others have changed since the model's last turn, and new files in its folder. */
async function changesSince({ files, endedAt, messages }: History, workspacePath: string): Promise<string> {
  const now = await fileTimes(Object.keys(files))
  const known = Object.keys(files).filter((path) => now[path] !== files[path])
  const isKnownPlace = endedAt !== undefined && isLastWorkspace(workspacePath, messages)
  const others = isKnownPlace ? await findNewFiles(workspacePath, endedAt) : []
  const changed = [...new Set([...known, ...others.filter((path) => !(path in files))])]
  if (changed.length === 0) return ''
  const lines = changed
    .slice(0, maxChangedFiles)
    .map((path) => `- ${path}${now[path] === null ? '（已经不在了）' : ''}`)
  const rest = changed.length - lines.length
  return [
    '你上次工作之后，这些文件有了变化，或是新的，需要时读取：',
    ...lines,
    ...(rest > 0 ? [`- 还有 ${rest} 个`] : []),
  ].join('\n')
}
