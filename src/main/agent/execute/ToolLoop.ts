/*
 * Runs the conversation between a model and its tools. Each round asks the model once; calls in
 * the answer go to callTools, an answer without calls goes to readFinalAnswer, and either may
 * return a Closing that ends the loop. Whatever is said or done passes through add, which keeps
 * the conversation, the new messages, the records and the checkpoint in step. Counters for idle
 * rounds, reminders and continuations bound how long the model may go on without progress.
 */
import { isDeepStrictEqual } from 'node:util'
import type { StoredToolExecution } from '../../../shared/agent/records'
import { addUsage, noUsage, type TokenUsage } from '../../../shared/agent/usage'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { storedExecution } from '../task/checkpoint/checkpointRecord'
import { runningTask, saveCheckpoint } from '../task/runningTasks'
import { formatIncompleteTasks, parseTaskIncompleteArgs } from '../answers/evalSignal'
import { CLOSING_TOOLS, TASK_COMPLETE_TOOL, TASK_INCOMPLETE_TOOL } from '../../tools/registry/toolNames'
import { textOf } from '../../models/request/messageContent'
import type { LLMMessage, LLMProvider, ToolCall } from '../../models/request/types'
import { callTitle } from '../calls/callTitle'
import { askModel, type ModelAnswer } from './askModel'
import type { ToolCallSurroundings } from '../calls/executeToolCall'
import { executeToolCalls } from '../calls/executeToolCalls'
import { startToolLoopState, type ToolLoopState } from '../calls/ToolLoopState'
import { onlyAsks } from '../classify/onlyAsks'
import { missedChanges } from './missedChanges'
import { brokenCall, type Objection, objectionTo, tooLong } from './objections'
import { workBrief } from './workBrief'

interface ToolLoopParts extends ToolCallSurroundings {
  llmProvider: LLMProvider
}

/** How the model left its work. */
type Closing = 'done' | 'unfinished'

/**
 * Applies when the config gives no maxIterations, or zero.
 */
const maxRounds = 80
const maxIdleRounds = 6
const maxReminders = 2
const maxContinuations = 8
const longestRepeatMs = 2000
const repeatedNote = '（这个调用和之前的一次完全相同，结果也没有变化：不要再重复它。）'

/** Lets the model call tools until it closes its work. */
export class ToolLoop {
  /** What the run adds to the conversation. */
  readonly messages: LLMMessage[] = []
  /**
   * The running task holds this same array, so it must be filled in place and never replaced.
   */
  readonly records: ToolExecutionRecord[] = []
  tokenUsage: TokenUsage = noUsage
  /**
   * What the model is sent: the earlier messages, the brief and everything new. New entries also
   * go into messages, so whatever is removed from the end of one must be removed from the other.
   */
  private readonly conversation: LLMMessage[]
  private readonly storedRecords: StoredToolExecution[] = []
  private readonly shownImages = new Set<string>()
  /**
   * Collected while the calls run and awaited in run, so that the loop doesn't report its end
   * before they have settled.
   */
  private readonly fileChangeEvents: Promise<void>[] = []
  private loopState!: ToolLoopState
  private round = 0
  private idleRounds = 0
  private reminders = 0
  /** How often in a row the last text was cut off. */
  private continuations = 0
  /** An answer that was too long for one turn is work. */
  private hasWritten = false

  constructor(private readonly parts: ToolLoopParts) {
    // The first message is taken to be the rules, and the brief goes directly behind it. Without
    // any messages the brief stands alone.
    const [rules, ...talk] = parts.state.messages
    const brief: LLMMessage = { role: 'system', content: workBrief(parts.state) }
    this.conversation = rules ? [rules, brief, ...talk] : [brief]
  }

  async run(): Promise<Closing> {
    const task = runningTask(this.parts.state.taskId)
    if (task) task.calls = this.records
    this.loopState = await startToolLoopState(this.parts.state.conversationId)
    const closing = await this.work()
    await Promise.all(this.fileChangeEvents)
    return closing
  }

  private async work(): Promise<Closing> {
    const { state, signal, stream, toolRegistry } = this.parts
    const tools = toolRegistry.getToolDefinitions()
    // A continued text counts as the same round. With 2 earlier answers the first request has
    // round 2 + 0 - 0 = 2; if its text is cut off, the next has 2 + 1 - 1 = 2 again.
    const earlierRounds = state.messages.filter(({ role }) => role === 'assistant').length
    for (; this.round < (state.config.maxIterations || maxRounds); this.round++) {
      // An abort leaves the loop as an exception, not as a Closing.
      signal.throwIfAborted()
      const { conversation, shownImages } = this
      const answer = await askModel({
        ...this.parts,
        conversation,
        shownImages,
        tools,
        round: earlierRounds + this.round - this.continuations,
      })
      this.count(answer.usage)
      const text = this.withItsBeginning(answer.text)
      const closing =
        answer.calls.length > 0
          ? await this.callTools(text, answer.calls)
          : this.readFinalAnswer({ ...answer, text })
      if (closing) return closing
    }
    stream.emitOperation('🏁 已达到执行轮次上限，已停止')
    return 'unfinished'
  }

  /** A text that was cut off is one with what follows it; the order to go on has done its work. */
  private withItsBeginning(text: string): string {
    if (this.continuations === 0) return text
    // The last two entries are the cut-off text and the order to go on, in both lists. They are
    // taken out, and the joined text is added later as one message: "Hel" followed by "lo" becomes
    // "Hello".
    this.conversation.splice(-2)
    const [beginning] = this.messages.splice(-2)
    return beginning ? textOf(beginning) + text : text
  }

  /** An answer without calls closes the work, unless something speaks against it. */
  private readFinalAnswer({ text, isCutOff, hasBrokenCall }: ModelAnswer): Closing | undefined {
    if (text.trim()) this.add({ role: 'assistant', content: text })
    // Up to eight continuations in a row cost no reminder. A text that is cut off once more falls
    // through to the tooLong objection.
    if (isCutOff && text.trim() && !hasBrokenCall && this.continuations < maxContinuations) {
      this.continuations++
      this.add({ role: 'user', content: tooLong.order })
      return undefined
    }
    // This must be read before the counter is reset on the next line.
    this.hasWritten ||= this.continuations > 0
    this.continuations = 0
    // A broken call comes first, then the length; the content is judged only when the answer
    // arrived whole.
    const objection = hasBrokenCall ? brokenCall : isCutOff ? tooLong : this.objectionTo(text)
    if (!objection) return this.hasOnlyFailed() ? 'unfinished' : 'done'
    const closing = this.insist(objection)
    if (!closing) this.add({ role: 'user', content: objection.order })
    return closing
  }

  private async callTools(text: string, calls: ToolCall[]): Promise<Closing | undefined> {
    // The text has already been joined with its beginning. If the counter stayed above zero, the
    // next answer would remove two unrelated messages from the conversation.
    this.continuations = 0
    this.add({ role: 'assistant', content: text, tool_calls: calls })
    const isClosing = (call: ToolCall) => CLOSING_TOOLS.has(call.function.name)
    let failures = 0
    // Counted up in advance and reset by the first new success below. A round of failures, repeats
    // or mere closing calls therefore stays idle.
    this.idleRounds++
    // Closing calls are held back and judged in close, once the failures of the other calls are
    // known.
    const { tellingOfChanges } = await executeToolCalls({
      ...this.parts,
      toolCalls: calls.filter((call) => !isClosing(call)),
      loopState: this.loopState,
      iteration: this.round,
      earlierCalls: [...this.records],
      onAnswer: (message, record) => {
        // This is tested before add stores the record, which would otherwise match itself.
        const isRepeated = record !== undefined && this.isRepeated(record)
        // The note goes only to the model. The record keeps the bare result, so a third identical
        // call is still recognised.
        const content = isRepeated ? `${textOf(message)}\n${repeatedNote}` : message.content
        this.add({ ...message, content }, record)
        if (!record?.success) failures++
        else if (!isRepeated) this.idleRounds = 0
      },
    })
    this.fileChangeEvents.push(tellingOfChanges)
    const closingCall = calls.find(isClosing)
    const closing = closingCall && this.close(closingCall, text, failures)
    // A refused closing call ends up here too, so a model that keeps trying to close without
    // progress is stopped after six idle rounds.
    if (closing || this.idleRounds < maxIdleRounds) return closing
    this.parts.stream.emitOperation(`🏁 连续 ${this.idleRounds} 轮没有新的进展，已停止`)
    return 'unfinished'
  }

  /** The same call with the same result. One that takes its time may wait for something. */
  private isRepeated({ name, args, result, duration }: ToolExecutionRecord): boolean {
    if (duration > longestRepeatMs) return false
    const earlier = this.records.filter((record) => record.name === name && record.result === result)
    return earlier.some((record) => isDeepStrictEqual(record.args, args))
  }

  private close(call: ToolCall, text: string, failures: number): Closing | undefined {
    const { name, arguments: args } = call.function
    const answer = (content: string, record?: ToolExecutionRecord) =>
      this.add({ role: 'tool', tool_call_id: call.id, content }, record)
    // This refusal uses up no reminder. It applies to whichever closing tool was called.
    if (failures > 0) {
      answer('本轮还有操作没有成功，请先处理它们，再收尾。')
      return undefined
    }
    // Only a claim of completion is contested. A call without text is judged as if the model had
    // said "done".
    const objection = name === TASK_COMPLETE_TOOL ? this.objectionTo(text.trim() || 'done') : undefined
    if (objection) {
      answer(objection.order)
      return this.insist(objection)
    }
    const result = '已确认。'
    // Must be read before the answer below, which adds a successful record and would make this
    // false every time.
    const hasOnlyFailed = this.hasOnlyFailed()
    answer(result, { name, args: {}, result, success: true, duration: 0, timestamp: Date.now() })
    if (name === TASK_COMPLETE_TOOL && hasOnlyFailed) return 'unfinished'
    if (name !== TASK_INCOMPLETE_TOOL) return 'done'
    this.parts.stream.emitOperation(`📌 尚未完成：\n${formatIncompleteTasks(parseTaskIncompleteArgs(args))}`)
    return 'unfinished'
  }

  private objectionTo(answer: string): Objection | undefined {
    const { state, toolRegistry } = this.parts
    // Changes missed before this loop began still count against a claim of completion.
    const records = [...state.toolExecutions, ...this.records]
    const missed = missedChanges(records).map(({ name, args }) =>
      callTitle(name, toolRegistry.getTool(name), args, state),
    )
    const hasBegun = this.hasWritten || records.length + this.reminders > 0
    const hasActed = records.some(
      ({ name, success }) => success && toolRegistry.getSecurityLevel(name) !== 'low',
    )
    return objectionTo(answer, { goal: state.goal, hasBegun, hasActed, missed })
  }

  /** A model that has been told twice has the last word, where that may stand. */
  private insist({ notice }: Objection): Closing | undefined {
    if (notice) this.parts.stream.emitOperation(notice)
    // Reminders are never reset and are shared by both ways of closing. The first and second
    // objection let the loop go on (1 and 2 are not above 2); the third ends it.
    if (++this.reminders <= maxReminders) return undefined
    return notice ? 'unfinished' : 'done'
  }

  /** Whatever the model says: where every call failed, nothing was done. An answer may stand without. */
  private hasOnlyFailed(): boolean {
    // Without any call this is false, so a plain answer can still count as done.
    const { records } = this
    return records.length > 0 && !records.some(({ success }) => success) && !onlyAsks(this.parts.state.goal)
  }

  /** What has been done must not be done again after a crash: it is stored at once. */
  private add(message: LLMMessage, record?: ToolExecutionRecord): void {
    // Message and record are stored before the save, so a checkpoint doesn't hold one without the
    // other.
    this.conversation.push(message)
    this.messages.push(message)
    if (record) this.records.push(record)
    if (record) this.storedRecords.push(storedExecution(record))
    this.save()
  }

  private count(usage: TokenUsage | undefined): void {
    if (!usage) return
    this.tokenUsage = addUsage(this.tokenUsage, usage)
    this.parts.stream.accumulateTokenUsage(usage)
  }

  private save(): void {
    const { taskId, messages } = this.parts.state
    // The brief is left out, since the constructor builds it anew from the state. The arrays are
    // copied, so later additions don't alter what was handed over.
    saveCheckpoint({
      taskId,
      messages: [...messages, ...this.messages],
      toolExecutions: [...this.storedRecords],
      tokenUsage: this.tokenUsage,
      iteration: this.round,
    })
  }
}
