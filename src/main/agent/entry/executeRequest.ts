import { join } from 'node:path'
import type { AgentEvent } from '../../../shared/agent/events'
import { taskRequest, type TaskRequest } from '../../../shared/agent/taskRequest'
import { FAILED_TEXT } from '../../../shared/agent/taskResult'
import type { ModelChoice } from '../../../shared/hostApi/models'
import type { Workspace } from '../../../shared/hostApi/workspace'
import { failure, type Failure } from '../../../shared/result'
import { imageProblem } from '../../models/request/imageProblem'
import type { LLMProvider } from '../../models/request/types'
import { repositoriesIn } from '../../tools/commands/reach/pushedTo'
import { isFolder } from '../../base/files/fileEntry'
import { userDataFolder } from '../../base/program/appFolders'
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
import { readFiles, readImages, type ReferenceFile, saveReferences } from '../vision/referenceImages'
import { askForWorkspace, workspaceOfRequest } from './chooseWorkspace'

export interface EntryServices extends AgentServices {
  toolRegistry: TaskToolRegistry
  /** A task will work in these folders: whatever its commands change there is to be undone. */
  watchFolders(folders: string[]): void
  /** Lets go of the copies of deleted files. */
  releaseChanges(backupIds: readonly string[]): Promise<void>
  /** Tells what commands had changed when the program was ended in the middle of them. */
  recoverChanges(tell: (call: TrackedCall, changes: TrackedChanges) => Promise<void>): Promise<void>
  /** Throws a text for the user when something is missing. */
  createProvider(choice: ModelChoice): LLMProvider
  checkpoints: CheckpointRecords
  /** The latest first. */
  recentFolders(): Promise<Workspace[]>
  /** Ends the program; called after a task when the environment asks for it. */
  exit(): void
}

/** Answers what has become of a task whose request was accepted and prepared. */
export type Work<Answer> = (run: TaskRun) => Promise<Answer | Failure>

/** Runs a task for a page and answers when it has ended. */
export async function executeRequest<Answer>(
  value: TaskRequest,
  work: Work<Answer>,
  page: TaskPage,
  services: EntryServices,
  trajectories: TrajectoryFiles,
): Promise<Answer | Failure> {
  let accepted: Accepted
  try {
    accepted = acceptRequest(value, services)
  } catch (refusal) {
    return failure(refusal, FAILED_TEXT)
  }
  const { request } = accepted
  const { taskId } = request
  try {
    void trajectories.prune()
    const { checkpoints, turns } = services
    const { conversationId } = request.context
    const turn = conversationId ? new TurnWriter(turns, conversationId, taskId) : undefined
    const keepEvent = (event: AgentEvent) => trajectories.append(event)
    return await runInTask(
      { taskId, request, page, checkpoints, turn, keepEvent, said: saidIn(request) },
      (task) => runRequest(task, accepted, services, work),
    )
  } catch (error) {
    services.reportError(reportOfFailure(taskId, error))
    return failure(explainFailure(error))
  } finally {
    // The answer goes out first.
    if (process.env.AGENT_EXIT_AFTER_TASK === '1') setImmediate(services.exit)
  }
}

/** The user's own words; what came along with them from files is none of it. */
function saidIn({ goal, agentSystemPrompt, context }: AcceptedRequest): string[] {
  const { earlierMessages = [], reply } = context
  const earlier = earlierMessages.filter(({ role }) => role === 'user')
  return [
    ...earlier.map(({ said, content }) => said ?? content),
    ...[goal, reply, agentSystemPrompt].filter((text) => text !== undefined),
  ]
}

/** A request that can be carried out. */
interface Accepted {
  request: AcceptedRequest
  llmProvider: LLMProvider
  images: ReferenceFile[]
}

/** Throws a text for the user when something is wrong or missing. */
function acceptRequest(value: TaskRequest, services: EntryServices): Accepted {
  const { data, error } = taskRequest.safeParse(value)
  if (!data) throw new Error(`任务请求不完整：${error.issues.map(({ path }) => path.join('.')).join('、')}`)
  const { apiKey, baseUrl, ...request } = data
  if (runningTask(request.taskId)) throw new Error('这个任务已经在运行')
  const llmProvider = services.createProvider({ ...request, apiKey, baseUrl })
  const images = readImages(request.context.visionAttachments ?? [])
  const problem = images.length > 0 && imageProblem(llmProvider.config)
  if (problem) throw new Error(problem)
  return { request, llmProvider, images }
}

async function runRequest<Answer>(
  task: Task,
  { llmProvider, images }: Accepted,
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

type Place = Pick<TaskRun, 'workspacePath' | 'allowedPaths' | 'visionImagePaths' | 'attachedPaths'>

/** Finds out where the task works, and stores what was sent along with its request. */
async function prepare(task: Task, images: ReferenceFile[], services: EntryServices): Promise<Place> {
  const { request } = task
  const { goal, context } = request
  const isWork = Boolean(context.checkpoint) || executionMode(request) === 'pipeline'
  const workspacePath = await workspaceFor(task, isWork, services)
  const said = [goal, context.reply].join('\n')
  const allowedPaths = foldersNamedIn(said).filter((folder) => folder !== workspacePath)
  task.repositories = repositoriesIn(workspacePath)
  if (isWork) services.watchFolders([workspacePath, ...allowedPaths].filter(Boolean))
  const hasFolder = isWork && workspacePath !== ''
  const noteFolder = hasFolder ? join(workspacePath, '.quorvel') : join(userDataFolder(), 'questions')
  return {
    workspacePath,
    allowedPaths,
    visionImagePaths: await saveReferences(images, noteFolder),
    attachedPaths: await saveReferences(readFiles(context.attachedFiles ?? []), noteFolder),
  }
}

async function workspaceFor(task: Task, isWork: boolean, services: EntryServices): Promise<string> {
  const { request } = task
  const { goal, context } = request
  const begunIn = context.checkpoint?.workspacePath
  // The conversation may have another folder by now.
  const workspacePath = begunIn && isFolder(begunIn) ? begunIn : (context.workspacePath ?? begunIn)
  const found = workspaceOfRequest(goal, workspacePath)
  if (found) return found
  // A question is answered without touching a file: no need to ask where.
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
  throw new Error('The task has no folder') // which ends its preparation
}

/** A plan looks at what is there first, each role of a team needs to know where it works, and attached files lie there. */
const mayBeginWithoutFolder = (request: AcceptedRequest, refusedPath?: string): boolean =>
  !refusedPath &&
  (request.mode ?? 'craft') === 'craft' &&
  !request.roleIds?.length &&
  !request.context.attachedFiles?.length
