import type {
  AgentEvent,
  AgentEventData,
  AgentStep,
  AgentStepMetadata,
  DecisionPrompt,
  FileProgress,
} from '../../../../shared/agent/events'
import { addUsage, noUsage, type TokenUsage } from '../../../../shared/agent/usage'
import type { FileChangeInfo, ToolExecutionRecord } from '../../../../shared/agent/work'
import type { Unsubscribe } from '../../../../shared/result'
import { maskKeys } from '../../../base/program/maskSecrets'
import { shortenTexts } from '../../../base/text/shortenTexts'
import { TextBatcher } from '../../../base/text/TextBatcher'
import { explainRetryWait, type RetryWait } from '../../../models/request/ModelError'

type TaskCompletion = Omit<AgentEventData['complete'], 'toolExecutions'> &
  Partial<Pick<AgentEventData['complete'], 'toolExecutions'>>

interface ToolCallStep extends Pick<
  AgentStepMetadata,
  'status' | 'backupId' | 'cwd' | 'folder' | 'display' | 'onlyReads' | 'toolPurpose'
> {
  name: string
  args: Record<string, unknown>
  result?: string
  id?: string
}

const maxResultLength = 500
const maxArgumentLength = 1000

/** Sends the events of one task to the page. */
export class StreamingManager {
  private ended = false
  private silent = false
  private usage: TokenUsage = { ...noUsage }
  private readonly listeners = new Set<(event: AgentEvent) => void>()
  private readonly pieces = new TextBatcher((text, groupId) => this.emitText(text, groupId, true))

  /** Events of a nested task are also emitted by its parent's stream, except for its end. */
  constructor(
    /** The id under which the page knows the task. */
    readonly taskId: string,
    private readonly parent?: StreamingManager,
    /** A prefix for the group ids of texts, if several tasks share one task id. */
    private readonly groupPrefix: string = parent?.groupPrefix ?? '',
  ) {}

  /** Whether the task's `complete` event was sent. */
  get hasEnded(): boolean {
    return this.ended
  }

  /** Whether further events are suppressed, because the task has failed or was stopped. */
  get isSilent(): boolean {
    return this.silent
  }

  silence(): void {
    this.silent = true
  }

  onEvent(listener: (event: AgentEvent) => void): Unsubscribe {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }

  emit<Type extends keyof AgentEventData>(type: Type, data: AgentEventData[Type]): void {
    // File changes are always sent, so that the user can undo them.
    if (this.silent && type !== 'file_change') return
    this.pieces.flush()
    const event = { type, data, taskId: this.taskId } as AgentEvent
    for (const listener of this.listeners) listener(event)
    if (!endsTask(event)) this.parent?.emit(type, data)
  }

  emitStream(text: string, groupId: string, isStreaming = false): void {
    if (isStreaming) this.pieces.add(text, groupId)
    else this.emitText(text, groupId, false)
  }

  /** Ends a streamed text. `whole` replaces all pieces sent so far. */
  emitStreamEnd(groupId: string, whole = ''): void {
    const metadata = { streamGroupId: this.groupPrefix + groupId, isStreaming: false }
    this.emit('stream', step(streamStepId(groupId), 'stream', whole, metadata))
  }

  private emitText(text: string, groupId: string, isStreaming: boolean): void {
    const metadata = {
      streamGroupId: this.groupPrefix + groupId,
      isStreaming,
      isDelta: true,
      pure: true,
    }
    this.emit('stream', step(streamStepId(groupId), 'stream', text, metadata))
  }

  /** Shows a line about an action or decision of the agent. */
  emitOperation(text: string, extra: AgentStepMetadata = {}): void {
    const metadata = { isOperation: true, streamGroupId: 'operation', isStreaming: false, ...extra }
    this.emit('stream', step(`op-${uniqueTime()}`, 'stream', `${text}\n`, metadata))
  }

  /** Sends a tool call or its result, which share the same id. */
  emitToolCall({
    name,
    args,
    result: whole = '',
    id = `tool-${name}-${uniqueTime()}`,
    ...more
  }: ToolCallStep): void {
    const result = maskKeys(whole).slice(0, maxResultLength) // the output of a command may contain environment variables
    const metadata: AgentStepMetadata = {
      toolName: name,
      args: shortenTexts(args, maxArgumentLength),
      ...(result && { result }),
      ...Object.fromEntries(Object.entries(more).filter(([, value]) => value)),
    }
    const content = result ? `工具 ${name} 返回: ${result}` : `🔧 ${name}${argumentSummary(args)}`
    this.emit('step', step(id, result ? 'tool_result' : 'tool_call', content, metadata))
  }

  emitToolOutput(id: string, output: string): void {
    this.emit('tool_output', { id, output })
  }

  emitStatus(status: string, message = ''): void {
    this.emit('status_change', { status, message })
  }

  /** Shows how long a request waits before it is retried. */
  emitRetryWait = (wait: RetryWait): void => this.emitStatus('thinking', explainRetryWait(wait))

  emitError(error: string): void {
    this.emit('error', { error })
  }

  emitFileProgress(files: FileProgress[]): void {
    this.emit('file_progress', { files })
  }

  emitFileChange(change: FileChangeInfo): void {
    this.emit('file_change', change)
  }

  emitUserPrompt(prompt: DecisionPrompt): void {
    this.emit('user_prompt', prompt)
  }

  emitComplete({ toolExecutions = [], ...end }: TaskCompletion): void {
    this.ended = true
    const tokenUsage = end.tokenUsage ?? this.getAccumulatedTokenUsage()
    this.emit('complete', { ...end, toolExecutions: toolExecutions.map(shownRecord), tokenUsage })
  }

  accumulateTokenUsage(usage: TokenUsage): void {
    this.usage = addUsage(this.usage, usage)
    this.parent?.accumulateTokenUsage(usage)
  }

  getAccumulatedTokenUsage(): TokenUsage | undefined {
    return this.usage.total > 0 ? this.usage : undefined
  }
}

/** Whether the page treats the task as ended after this event. */
function endsTask(event: AgentEvent): boolean {
  if (event.type !== 'status_change') return event.type === 'complete' || event.type === 'error'
  return ['completed', 'error', 'cancelled'].includes(event.data.status)
}

function step(id: string, type: AgentStep['type'], content: string, metadata: AgentStepMetadata): AgentStep {
  return { id, type, content, timestamp: Date.now(), metadata }
}

function streamStepId(groupId: string): string {
  return `step-${groupId}-${Date.now()}-${Math.random().toString(36).slice(2, 6).padEnd(4, '0')}`
}

let lastTime = 0

/** Returns the current time in milliseconds, increased if necessary so that it is unique. */
function uniqueTime(): number {
  lastTime = Math.max(Date.now(), lastTime + 1)
  return lastTime
}

function argumentSummary(args: Record<string, unknown>): string {
  const { path, target_directory: folder, command, pattern } = args
  if (path) return ` | path: ${String(path)}`
  if (folder) return ` | dir: ${String(folder)}`
  if (command) return ` | command: ${String(command).slice(0, 200)}`
  if (pattern) return ` | pattern: ${String(pattern)}`
  return ` | ${JSON.stringify(args).slice(0, 200)}`
}

/** Returns a shortened record for the page, without the contents of files. */
function shownRecord(record: ToolExecutionRecord): ToolExecutionRecord {
  const { beforeContent: _, ...shown } = record
  return {
    ...shown,
    args: shortenTexts(record.args, maxArgumentLength),
    result: maskKeys(record.result).slice(0, maxResultLength),
  }
}
