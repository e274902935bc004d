import type { StoredToolExecution } from '../../../shared/agent/records'
import { addUsage, noUsage, type TokenUsage } from '../../../shared/agent/usage'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { storedExecution } from '../task/checkpoint/checkpointRecord'
import { saveCheckpoint } from '../task/runningTasks'
import { formatIncompleteTasks, parseTaskIncompleteArgs } from '../answers/evalSignal'
import { CLOSING_TOOLS, TASK_COMPLETE_TOOL, TASK_INCOMPLETE_TOOL } from '../../tools/registry/toolNames'
import type { LLMMessage, LLMProvider, ToolCall } from '../../models/request/types'
import { askModel, type ModelAnswer } from './askModel'
import { executeToolCall, type ToolCallSurroundings } from '../calls/executeToolCall'
import { isQuestion, reminderFor } from './reminder'
import { workBrief } from './workBrief'

interface ToolLoopParts extends ToolCallSurroundings {
  llmProvider: LLMProvider
}

/** How the model left its work. */
type Closing = 'done' | 'unfinished'

const maxRounds = 80
const maxIdleRounds = 6
const maxReminders = 2

const goOnWriting = '你的回答因长度限制被截断。请从中断处继续；内容很长时，分几次写入文件。'
const repeatCall =
  '你的回答以一个不完整的工具调用结尾，无法读取，因此没有执行。请重新调用这个工具；内容很长时，分几次写入文件。'

/** Lets the model call tools until it closes its work. */
export class ToolLoop {
  /** What the run adds to the conversation. */
  readonly messages: LLMMessage[] = []
  readonly records: ToolExecutionRecord[] = []
  tokenUsage: TokenUsage = noUsage
  private readonly conversation: LLMMessage[]
  private readonly storedRecords: StoredToolExecution[] = []
  private readonly shownImages = new Set<string>()
  private readonly fileChangeEvents: (Promise<void> | undefined)[] = []
  private currentCwd: string | undefined
  private idleRounds = 0
  private reminders = 0

  constructor(private readonly parts: ToolLoopParts) {
    const [rules, ...talk] = parts.state.messages
    const brief: LLMMessage = { role: 'system', content: workBrief(parts.state) }
    this.conversation = rules ? [rules, brief, ...talk] : [brief]
  }

  async run(): Promise<Closing> {
    const closing = await this.work()
    await Promise.all(this.fileChangeEvents)
    return closing
  }

  private async work(): Promise<Closing> {
    const { state, signal, stream, toolRegistry } = this.parts
    const tools = toolRegistry.getToolDefinitions()
    const earlierRounds = state.messages.filter(({ role }) => role === 'assistant').length
    for (let round = 0; round < (state.config.maxIterations || maxRounds); round++) {
      signal.throwIfAborted()
      if (round > 0 && round % 2 === 0) this.save(round)
      const { conversation, shownImages } = this
      const answer = await askModel({
        ...this.parts,
        conversation,
        shownImages,
        tools,
        round: earlierRounds + round,
      })
      this.count(answer.usage)
      const closing =
        answer.calls.length > 0
          ? await this.callTools(answer.text, answer.calls)
          : this.readFinalAnswer(answer)
      if (closing) return closing
    }
    stream.emitOperation('🏁 已达到执行轮次上限，已停止')
    return 'unfinished'
  }

  /** An answer without calls closes the work, unless none has been done. */
  private readFinalAnswer({ text, isCutOff, hasBrokenCall }: ModelAnswer): Closing | undefined {
    if (text.trim()) this.add({ role: 'assistant', content: text })
    const isWhole = !isCutOff && !hasBrokenCall
    const reminder = isWhole ? this.reminderFor(text) : isCutOff ? goOnWriting : repeatCall
    if (!reminder) return this.hasOnlyFailed() ? 'unfinished' : 'done'
    if (++this.reminders > maxReminders) return text.trim() && isWhole ? 'done' : 'unfinished'
    this.add({ role: 'user', content: reminder })
    return undefined
  }

  private async callTools(text: string, calls: ToolCall[]): Promise<Closing | undefined> {
    this.add({ role: 'assistant', content: text, tool_calls: calls })
    const isClosing = (call: ToolCall) => CLOSING_TOOLS.has(call.function.name)
    let failures = 0
    this.idleRounds++
    for (const call of calls.filter((call) => !isClosing(call))) {
      const { answer, record, tellingOfChange } = await executeToolCall(call, {
        ...this.parts,
        currentCwd: this.currentCwd,
      })
      this.fileChangeEvents.push(tellingOfChange)
      this.add({ role: 'tool', tool_call_id: call.id, content: answer })
      if (record) this.keep(record)
      this.currentCwd = record?.finalCwd ?? this.currentCwd
      if (record?.success) this.idleRounds = 0
      else failures++
    }
    const closingCall = calls.find(isClosing)
    const closing = closingCall && this.close(closingCall, failures)
    if (closing || this.idleRounds < maxIdleRounds) return closing
    this.parts.stream.emitOperation(`🏁 连续 ${this.idleRounds} 轮没有成功的操作，已停止`)
    return 'unfinished'
  }

  private close(call: ToolCall, failures: number): Closing | undefined {
    const { name, arguments: args } = call.function
    const objection =
      failures > 0
        ? '本轮还有操作没有成功，请先处理它们，再收尾。'
        : name === TASK_COMPLETE_TOOL
          ? this.reminderFor('done')
          : undefined
    if (objection) this.reminders++
    const result = objection ?? '已确认。'
    this.add({ role: 'tool', tool_call_id: call.id, content: result })
    if (objection) return undefined
    this.keep({ name, args: {}, result, success: true, duration: 0, timestamp: Date.now() })
    if (name !== TASK_INCOMPLETE_TOOL) return 'done'
    this.parts.stream.emitOperation(`📌 尚未完成：\n${formatIncompleteTasks(parseTaskIncompleteArgs(args))}`)
    return 'unfinished'
  }

  /** Whatever the model says: where every call failed, nothing was done. An answer may stand without. */
  private hasOnlyFailed(): boolean {
    const { records } = this
    return records.length > 0 && !records.some(({ success }) => success) && !isQuestion(this.parts.state.goal)
  }

  /** To start working a model is told once: perhaps there is nothing to do but to answer. */
  private reminderFor(text: string): string | undefined {
    const { toolExecutions: earlier, goal } = this.parts.state
    return reminderFor(text, earlier.length + this.records.length + this.reminders > 0, goal)
  }

  private add(message: LLMMessage): void {
    this.conversation.push(message)
    this.messages.push(message)
  }

  private keep(record: ToolExecutionRecord): void {
    this.records.push(record)
    this.storedRecords.push(storedExecution(record))
  }

  private count(usage: TokenUsage | undefined): void {
    if (!usage) return
    this.tokenUsage = addUsage(this.tokenUsage, usage)
    this.parts.stream.accumulateTokenUsage(usage)
  }

  private save(round: number): void {
    const { taskId, messages } = this.parts.state
    saveCheckpoint({
      taskId,
      messages: [...messages, ...this.messages],
      toolExecutions: [...this.storedRecords],
      tokenUsage: this.tokenUsage,
      iteration: round,
    })
  }
}
