import type { AgentEvent } from '../../../shared/agent/events'
import { taskRequest, type TaskRequest } from '../../../shared/agent/taskRequest'
import { FAILED_TEXT } from '../../../shared/agent/taskResult'
import type { UsageEntry, UsageRecord } from '../../../shared/hostApi/account'
import type { ModelChoice } from '../../../shared/hostApi/models'
import type { Workspace } from '../../../shared/hostApi/workspace'
import { failure, type Failure } from '../../../shared/result'
import { imageProblem } from '../../models/request/imageProblem'
import type { LLMProvider } from '../../models/request/types'
import { repositoriesIn } from '../../tools/commands/programs/git/pushes'
import { isFolder } from '../../base/files/fileEntry'
import { getDefaultWorkspacePath } from '../../workspace/folders/defaultWorkspace'
import type { TrackedCall, TrackedChanges } from '../../workspace/history/ChangeTracker'
import type { AcceptedRequest } from '../task/AcceptedRequest'
import { runInTask, runningTask } from '../task/runningTasks'
import type { CheckpointRecords } from '../task/checkpoint/Checkpoint'
import type { Task } from '../task/Task'
import type { TaskPage } from '../task/TaskPage'
import { explainFailure, reportOfFailure } from '../task/failure'
import type { AgentServices, TaskRun } from '../task/TaskRun'
import { TurnWriter } from '../task/turn/TurnWriter'
import { untilStopped } from '../../base/processes/untilStopped'
import { executionMode } from '../run/executionMode'
import type { TrajectoryFiles } from '../task/stream/TrajectoryFiles'
import { taskToolRegistry, type TaskToolRegistry } from '../toolset/registryView'
import { ArtifactEvents } from './ArtifactEvents'
import { foldersNamedIn } from './foldersNamedIn'
import { keepQuestion, saveAttachments } from './keepQuestion'
import { readImages, type ReferenceFile } from '../vision/referenceImages'
import { askForWorkspace, workspaceOfRequest } from './chooseWorkspace'

export interface EntryServices extends AgentServices {
  toolRegistry: TaskToolRegistry
  /** Starts tracking changes in these folders, so that changes made by commands can be undone. */
  watchFolders(folders: string[]): void
  /** Deletes the backup copies of deleted files. */
  releaseChanges(backupIds: readonly string[]): Promise<void>
  /** Reports the changes of commands that were interrupted when the program ended. */
  recoverChanges(tell: (call: TrackedCall, changes: TrackedChanges) => Promise<void>): Promise<void>
  /** Throws an error with a message for the user if a setting is missing. */
  createProvider(choice: ModelChoice): LLMProvider
  checkpoints: CheckpointRecords
  /** Returns the recently used folders, the latest first. */
  recentFolders(): Promise<Workspace[]>
  recordUsage(usage: UsageEntry): Promise<UsageRecord>
  /** Exits the program. Called after a task if AGENT_EXIT_AFTER_TASK is set. */
  exit(): void
}

/** Carries out an accepted request and returns its result. */
export type Work<Answer> = (run: TaskRun) => Promise<Answer | Failure>

interface Entry<Answer> {
  work: Work<Answer>
  page: TaskPage
  services: EntryServices
  trajectories: TrajectoryFiles
}

/** Runs a task for a page and returns its result. */
export async function executeRequest<Answer>(
  value: TaskRequest,
  entry: Entry<Answer>,
): Promise<Answer | Failure> {
  const { data, error } = taskRequest.safeParse(value)
  if (!data) return failure(`任务请求不完整：${error.issues.map(({ path }) => path.join('.')).join('、')}`)
  const { taskId, context } = data
  if (runningTask(taskId)) return failure('这个任务已经在运行')
  const { conversationId } = context
  const turn = conversationId ? new TurnWriter(entry.services.turns, conversationId, taskId) : undefined
  const answer = await runAccepted(data, turn, entry)
  // Don't store the question if the page will send the task again because no slot was free.
  const isSentAgain = 'slotRefused' in Object(answer)
  if (turn && !turn.conversation && !isSentAgain) await keepQuestion(turn, data)
  return answer
}

async function runAccepted<Answer>(
  value: TaskRequest,
  turn: TurnWriter | undefined,
  { work, page, services, trajectories }: Entry<Answer>,
): Promise<Answer | Failure> {
  let accepted: ValidatedRequest
  try {
    accepted = acceptRequest(value, services)
  } catch (refusal) {
    return failure(refusal, FAILED_TEXT)
  }
  const { request } = accepted
  const { taskId } = request
  try {
    void trajectories.prune()
    const { checkpoints } = services
    const storeEvent = (event: AgentEvent) => trajectories.append(event)
    return await runInTask(
      { taskId, request, page, checkpoints, turn, storeEvent, said: typedTexts(request) },
      (task) => runRequest(task, accepted, services, work).finally(() => recordUsage(task, services, page)),
    )
  } catch (error) {
    services.reportError(reportOfFailure(taskId, error))
    return failure(explainFailure(error))
  } finally {
    // Exit only after the result was sent.
    if (process.env.AGENT_EXIT_AFTER_TASK === '1') setImmediate(services.exit)
  }
}

/** Records the tokens of an ended task, also of one that was stopped or has failed. */
async function recordUsage(
  { request, stream }: Task,
  services: EntryServices,
  page: TaskPage,
): Promise<void> {
  const usage = stream.getAccumulatedTokenUsage()
  const { userId, model, context } = request
  if (!usage || !userId) return
  const { prompt: promptTokens, completion: completionTokens, cacheRead: cacheReadTokens } = usage
  const { conversationId } = context
  const entry = { modelId: model, promptTokens, completionTokens, cacheReadTokens, userId, conversationId }
  await services.recordUsage(entry).then(
    (record) => page.send('billing', 'onRecorded', record),
    () => {}, // the error is logged, and the task's result matters more
  )
}

/** Returns the texts that the user has typed, without the contents of attached files. */
function typedTexts({ goal, agentSystemPrompt, context }: AcceptedRequest): string[] {
  const { earlierMessages = [], reply } = context
  const earlier = earlierMessages.filter(({ role }) => role === 'user')
  return [
    ...earlier.map(({ said, content }) => said ?? content),
    ...[goal, reply, agentSystemPrompt].filter((text) => text !== undefined),
  ]
}

/** A validated request. */
interface ValidatedRequest {
  request: AcceptedRequest
  llmProvider: LLMProvider
  images: ReferenceFile[]
}

/** Validates a request. Throws an error with a message for the user if it is invalid. */
function acceptRequest(value: TaskRequest, services: EntryServices): ValidatedRequest {
  const { apiKey, baseUrl, ...request } = value
  const llmProvider = services.createProvider({ ...request, apiKey, baseUrl })
  const images = readImages(request.context.visionAttachments ?? [])
  const problem = images.length > 0 && imageProblem(llmProvider.config)
  if (problem) throw new Error(problem)
  return { request, llmProvider, images }
}

async function runRequest<Answer>(
  task: Task,
  { llmProvider, images }: ValidatedRequest,
  services: EntryServices,
  work: Work<Answer>,
): Promise<Answer | Failure> {
  const artifacts = new ArtifactEvents(task, task.request.context.conversationId)
  const toolRegistry = taskToolRegistry(services.toolRegistry, {
    onResult: (...call) => artifacts.onResult(...call),
  })
  const place = await untilStopped(prepare(task, images, services), task.signal)
  const answer = await work({ task, ...place, llmProvider, toolRegistry, services })
  await artifacts.announceMarkdownCopies()
  return answer
}

type TaskFolders = Pick<TaskRun, 'workspacePath' | 'allowedPaths' | 'visionImagePaths' | 'attachedPaths'>

/** Determines the task's folders and saves the attachments of its request. */
async function prepare(task: Task, images: ReferenceFile[], services: EntryServices): Promise<TaskFolders> {
  const { request } = task
  const { goal, context } = request
  const isWork = Boolean(context.checkpoint) || executionMode(request) === 'pipeline'
  const workspacePath = await workspaceFor(task, isWork, services)
  const said = [goal, context.reply].join('\n')
  const allowedPaths = foldersNamedIn(said).filter((folder) => folder !== workspacePath)
  task.repositories = repositoriesIn(workspacePath)
  if (isWork) services.watchFolders([workspacePath, ...allowedPaths].filter(Boolean))
  const attachments = await saveAttachments(context, images, isWork ? workspacePath : '')
  return { workspacePath, allowedPaths, ...attachments }
}

async function workspaceFor(task: Task, isWork: boolean, services: EntryServices): Promise<string> {
  const { request } = task
  const { goal, context } = request
  const begunIn = context.checkpoint?.workspacePath
  // A resumed task keeps its folder, even if the conversation has changed it since.
  const workspacePath = begunIn && isFolder(begunIn) ? begunIn : (context.workspacePath ?? begunIn)
  const found = workspaceOfRequest(goal, workspacePath)
  if (found) return found
  // Answering a question needs no folder, so don't ask for one.
  if (!isWork) return getDefaultWorkspacePath()
  const ask = async () => askForWorkspace(task.decisionMgr, await services.recentFolders(), workspacePath)
  if (mayBeginWithoutFolder(request, workspacePath)) {
    task.askForWorkspace = async () => {
      const folder = (await ask()) ?? getDefaultWorkspacePath()
      services.watchFolders([folder])
      task.repositories = repositoriesIn(folder)
      return folder
    }
    return ''
  }
  const chosen = await ask()
  if (chosen) return chosen
  task.outcome.report({ kind: 'error' })
  task.cancel()
  throw new Error('The task has no folder') // aborts the preparation
}

/**
 * Whether the task can start without a folder. Planning and teams need it from the start, and attachments are saved
 * there.
 */
const mayBeginWithoutFolder = (request: AcceptedRequest, refusedPath?: string): boolean =>
  !refusedPath &&
  (request.mode ?? 'craft') === 'craft' &&
  !request.roleIds?.length &&
  !request.context.attachedFiles?.length
