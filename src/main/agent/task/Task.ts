import type { AgentEvent } from '../../../shared/agent/events'
import type { GeneratedFile, ToolExecutionRecord } from '../../../shared/agent/work'
import type { TaskContext } from '../../base/program/taskContext'
import type { Deletion, Permissions } from '../../tools/registry/types'
import type { FolderQuestions } from '../../workspace/folders/folderAccess'
import { type AcceptedRequest, emptyRequest } from './AcceptedRequest'
import type { PendingApproval } from './questions/approvals'
import { Checkpoint, type CheckpointRecords } from './checkpoint/Checkpoint'
import { allowedHostsOf } from './questions/allowedHostsOf'
import { HumanDecisionManager } from './questions/HumanDecisionManager'
import { generatedFilesOf } from '../outcome/generatedFilesOf'
import { TaskOutcome } from './TaskOutcome'
import type { ImageBlock } from '../../models/request/types'
import type { AgentState } from './state/AgentState'
import { StreamingManager } from './stream/StreamingManager'
import { WorkClock } from '../../base/processes/WorkClock'
import type { TaskPage } from './TaskPage'
import type { ConversationRecord } from './turn/ConversationRecord'
import type { TurnWriter } from './turn/TurnWriter'

/** The images of a task. */
interface TaskImages {
  /** The paths of images that tools have returned. */
  shownByTools: Set<string>
  blocks: Map<string, ImageBlock>
}

export interface TaskParts {
  taskId: string
  /** A nested task uses the request of its parent unless it has its own. */
  request?: AcceptedRequest
  /** Receives the task's events and questions. A nested task uses that of its parent. */
  page?: Pick<TaskPage, 'send'>
  /** Stores the checkpoints from which the task can resume after a crash. */
  checkpoints?: CheckpointRecords
  /** Stores the messages of this turn for the next ones. The roles of a team share that of their team. */
  turn?: TurnWriter
  said?: string[]
  /**
   * Called with each event before the page gets it, so that everything the user has seen is still there after a crash.
   */
  storeEvent?(event: AgentEvent): void
  /** The task that started this one: for a team role, that of its team. */
  parent?: Task
  /** The group id under which the page shows the texts of a team role. */
  streamGroup?: string
}

/** A running task and everything that belongs to it. */
export class Task implements TaskContext {
  readonly taskId: string
  readonly conversationId?: string
  /** All settings of the task. */
  readonly request: AcceptedRequest
  readonly parent?: Task
  readonly page?: Pick<TaskPage, 'send'>
  readonly stream: StreamingManager
  readonly clock: WorkClock
  readonly decisionMgr: HumanDecisionManager
  readonly outcome: TaskOutcome
  readonly checkpoint: Checkpoint
  readonly turn?: TurnWriter
  /** Contains what the conversation has lost by compaction. */
  readonly record?: ConversationRecord
  /** Texts that the user has typed in the conversation, without the contents of files and pages. */
  readonly said: string[]
  /** The repositories to which the project could be pushed when the task began. */
  repositories: Promise<string[]> = Promise.resolve([])
  /** Folders that the system denied access to, and for which the user was asked. */
  readonly askedFolders: FolderQuestions
  readonly images: TaskImages = { shownByTools: new Set(), blocks: new Map() }
  /** The tool calls of the current loop, which aren't in `state` yet. */
  calls: readonly ToolExecutionRecord[] = []
  /** The latest state of the pipeline; undefined while none runs. */
  state?: AgentState
  /** The tool call that waits for the user's consent. */
  approval?: PendingApproval
  /** Whether the user has allowed all calls that can be undone. */
  isTrusted = false
  /** The deletions that the user has allowed. */
  readonly agreedDeletions: Deletion[] = []
  readonly permissions: Permissions
  /** Skips the current step. */
  abortStep?: () => void
  /** Running calls, including skipped ones that haven't ended yet. */
  readonly runningCalls = new Set<Promise<unknown>>()
  /** Only defined for teams, which can pause between two roles. */
  pause?: () => void
  resume?: () => void
  /** Asks the user for a workspace, if the task has started without one. */
  askForWorkspace?: () => Promise<string>
  /** Settles when the task has ended. */
  ended: Promise<unknown> = Promise.resolve()
  private readonly children = new Set<Task>()
  private readonly callsOfEndedChildren: ToolExecutionRecord[] = []
  private readonly stop = new AbortController()

  constructor(parts: TaskParts) {
    const { taskId, page, checkpoints, storeEvent, parent, streamGroup } = parts
    this.taskId = taskId
    this.request = parts.request ?? parent?.request ?? emptyRequest
    this.conversationId = this.request.context.conversationId
    this.parent = parent
    this.page = parent ? parent.page : page
    this.stream = new StreamingManager(this.pageTaskId, parent?.stream, streamGroup && `${streamGroup}/`)
    this.clock = new WorkClock(parent?.clock)
    this.outcome = new TaskOutcome(this.stream, () => this.filesSoFar)
    this.said = parent?.said ?? parts.said ?? []
    this.decisionMgr = new HumanDecisionManager(this.stream, this.signal, {
      isUnattended: this.request.context.isUnattended,
      said: this.said,
      clock: this.clock,
    })
    this.askedFolders = parent?.askedFolders ?? new Map()
    this.permissions = parent?.permissions ?? {
      ...{ reads: [], changes: [] },
      hosts: allowedHostsOf(this.request.context),
      tools: [...(this.request.context.allowedTools ?? [])],
      overwrites: [...(this.request.context.allowedOverwrites ?? [])],
    }
    this.checkpoint = new Checkpoint(this, checkpoints ?? parent?.checkpoint.records)
    this.turn = parts.turn ?? parent?.turn
    this.record = this.turn?.record
    parent?.children.add(this)
    if (parent) return
    this.stream.onEvent((event) => {
      storeEvent?.(event)
      page?.send('agent', 'onEvent', event)
    })
  }

  /** Aborted when this task or one of its parents is stopped. */
  get signal(): AbortSignal {
    return this.stop.signal
  }

  /** The id of the outermost task, which is the only one that the page knows. */
  get pageTaskId(): string {
    return this.parent?.pageTaskId ?? this.taskId
  }

  /** The files that this task and its nested tasks have written so far. */
  get filesSoFar(): GeneratedFile[] {
    return generatedFilesOf(this.allCalls)
  }

  private get allCalls(): ToolExecutionRecord[] {
    const own = [...(this.state?.toolExecutions ?? []), ...this.calls]
    return [...own, ...this.callsOfEndedChildren, ...[...this.children].flatMap((task) => task.allCalls)]
  }

  /** Passes the calls of a finished nested task to its parent. */
  passCallsToParent(): void {
    this.parent?.children.delete(this)
    this.parent?.callsOfEndedChildren.push(...this.allCalls)
  }

  /** Stops the task. The page is informed immediately, and everything that the task waits for is aborted. */
  cancel(): void {
    this.outcome.cancel()
    this.stop.abort()
  }
}
