import type { AgentEvent } from '../../../shared/agent/events'
import type { GeneratedFile, ToolExecutionRecord } from '../../../shared/agent/work'
import type { TaskContext } from '../../base/program/taskContext'
import type { Deletion, Permissions } from '../../tools/registry/types'
import type { FolderQuestions } from '../../workspace/folders/folderAccess'
import { type AcceptedRequest, emptyRequest } from './AcceptedRequest'
import type { PendingApproval } from './questions/approvals'
import { Checkpoint, type CheckpointRecords } from './checkpoint/Checkpoint'
import { HumanDecisionManager } from './questions/HumanDecisionManager'
import { generatedFilesOf } from '../work/generatedFilesOf'
import { TaskOutcome } from './TaskOutcome'
import type { ImageBlock } from '../../models/request/types'
import type { AgentState } from './state/AgentState'
import { StreamingManager } from './stream/StreamingManager'
import { WorkClock } from './WorkClock'
import type { TaskPage } from './TaskPage'
import type { TurnWriter } from './turn/TurnWriter'

/** What a task keeps of the images that it has come across. */
interface TaskImages {
  /** Files that tools have shown. */
  shownByTools: Set<string>
  blocks: Map<string, ImageBlock>
}

export interface TaskParts {
  taskId: string
  /** A task inside another has the outer one's request unless it is given its own. */
  request?: AcceptedRequest
  /** Where its events and questions go; a task inside another has none of its own. */
  page?: Pick<TaskPage, 'send'>
  /** Where it is kept so that it can go on after a crash. */
  checkpoints?: CheckpointRecords
  /** Where its conversation is kept, for the turns after it. */
  turn?: TurnWriter
  said?: string[]
  /** Called before the page is told: what has been on the screen must be there after a crash. */
  keepEvent?(event: AgentEvent): void
  /** The task inside which it was started: a team, say, whose role it is. */
  parent?: Task
  /** Under which the page knows the texts of a team's role. */
  streamGroup?: string
}

/** One running task, with all that belongs to it. */
export class Task implements TaskContext {
  readonly taskId: string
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
  /** The user's own words in the conversation, and nothing that a file or a page says. */
  readonly said: string[]
  /** The repositories to which the project could be pushed when the task began. */
  repositories: Promise<string[]> = Promise.resolve([])
  /** Folders that the system refused, for which the user was asked. */
  readonly askedFolders: FolderQuestions
  readonly images: TaskImages = { shownByTools: new Set(), blocks: new Map() }
  /** The tool calls of the loop that runs, which the state does not know yet. */
  calls: readonly ToolExecutionRecord[] = []
  /** As the pipeline last knew it; absent while no pipeline runs. */
  state?: AgentState
  /** The tool call that waits for the user's consent. */
  approval?: PendingApproval
  /** Its user has agreed to all that can be undone. */
  isTrusted = false
  /** What its user has agreed to delete, item by item. */
  readonly agreedDeletions: Deletion[] = []
  readonly permissions: Permissions
  /** Ends the step that is being carried out. */
  abortStep?: () => void
  /** Calls that run, or are still ending after they were skipped. */
  readonly callsUnderWay = new Set<Promise<unknown>>()
  /** Only tasks of several roles can wait between two of them. */
  pause?: () => void
  resume?: () => void
  /** Has the user choose the folder of a task that has begun without one. */
  askForWorkspace?: () => Promise<string>
  /** Settles when the task has answered. */
  ended: Promise<unknown> = Promise.resolve()
  private readonly inner = new Set<Task>()
  private readonly callsOfEnded: ToolExecutionRecord[] = []
  private readonly stop = new AbortController()

  constructor(parts: TaskParts) {
    const { taskId, page, checkpoints, keepEvent, parent, streamGroup } = parts
    this.taskId = taskId
    this.request = parts.request ?? parent?.request ?? emptyRequest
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
    this.permissions = parent?.permissions ?? { reads: [], changes: [], hosts: [] }
    this.checkpoint = new Checkpoint(this, checkpoints)
    this.turn = parts.turn
    parent?.inner.add(this)
    if (parent) return
    this.stream.onEvent((event) => {
      keepEvent?.(event)
      page?.send('agent', 'onEvent', event)
    })
  }

  /** Fires when this task or one around it is stopped. */
  get signal(): AbortSignal {
    return this.stop.signal
  }

  /** The page knows only the outermost task. */
  get pageTaskId(): string {
    return this.parent?.pageTaskId ?? this.taskId
  }

  /** Made by it and by the tasks inside it. */
  get filesSoFar(): GeneratedFile[] {
    return generatedFilesOf(this.allCalls)
  }

  private get allCalls(): ToolExecutionRecord[] {
    const own = [...(this.state?.toolExecutions ?? []), ...this.calls]
    return [...own, ...this.callsOfEnded, ...[...this.inner].flatMap((task) => task.allCalls)]
  }

  /** What a task inside another has done stays known there. */
  handOver(): void {
    this.parent?.inner.delete(this)
    this.parent?.callsOfEnded.push(...this.allCalls)
  }

  /** Tells the page at once, and ends whatever the task waits for. */
  cancel(): void {
    this.outcome.cancel()
    this.stop.abort()
  }
}
