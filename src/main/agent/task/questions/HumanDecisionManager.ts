import { randomUUID } from 'node:crypto'
import type { DecisionPrompt, DecisionResult } from '../../../../shared/agent/events'
import { decodeDecision } from '../../../../shared/agent/decisionAnswer'
import type { StreamingManager } from '../stream/StreamingManager'
import { untilStopped } from '../../../base/processes/untilStopped'
import { WorkClock } from '../../../base/processes/WorkClock'

interface DecisionRequest extends Omit<DecisionPrompt, 'promptId' | 'taskId'> {
  /** Set to repeat a question: the page then still has what the user has selected. */
  promptId?: string
  /**
   * After `ms` without an answer the question resolves with `timedOut`, and the user sees `notice`. Without a timeout
   * it waits indefinitely.
   */
  timeout?: { ms: number; notice: string }
}

interface Settings {
  /** Whether the task runs without a user. Questions then resolve immediately as unanswered. */
  isUnattended?: boolean
  /** Receives the answers that the user has typed. */
  said?: string[]
  /** Paused while a question is open. */
  clock?: WorkClock
}

interface OpenQuestion {
  options: string[]
  resolve(answer: DecisionResult): void
}

const unanswered: DecisionResult = {
  choiceIndex: -1,
  choiceText: '',
  answer: { kind: 'aiDecides' },
  timedOut: true,
}

/** Asks the user questions of one task and waits for the answers. */
export class HumanDecisionManager {
  /** Open questions by id, in the order in which they were asked. */
  private readonly open = new Map<string, OpenQuestion>()

  constructor(
    private readonly stream: StreamingManager,
    private readonly signal: AbortSignal,
    private readonly settings: Settings = {},
  ) {}

  /** Asks a question and returns the answer. Rejects when the task is stopped. */
  async requestDecision({
    timeout,
    promptId = randomUUID(),
    ...question
  }: DecisionRequest): Promise<DecisionResult> {
    if (this.signal.aborted) throw interruptionError()
    if (this.settings.isUnattended) {
      if (timeout) this.stream.emitOperation(`⏱️ 无人值守，${timeout.notice}`)
      return unanswered
    }
    let timer: NodeJS.Timeout | undefined
    const { clock = new WorkClock() } = this.settings
    const answer = new Promise<DecisionResult>((resolve) => {
      this.open.set(promptId, { options: question.options, resolve })
      if (timeout) timer = setTimeout(() => resolve(unanswered), timeout.ms)
    })
    try {
      this.stream.emitUserPrompt({ promptId, taskId: this.stream.taskId, ...question })
      const result = await clock.during(untilStopped(answer, this.signal))
      if (!result) throw interruptionError()
      if (timeout && result.timedOut) this.stream.emitOperation(`⏱️ 没有等到回答，${timeout.notice}`)
      return result
    } finally {
      clearTimeout(timer)
      this.open.delete(promptId)
      this.stream.emit('question_closed', { id: promptId })
    }
  }

  /** Answers a question; without an id, the latest one. Returns false if there is no such open question. */
  answer(text: string, index?: number, promptId = [...this.open.keys()].at(-1)): boolean {
    const question = promptId === undefined ? undefined : this.open.get(promptId)
    if (!question) return false
    const choiceIndex = Number.isInteger(index) ? Number(index) : question.options.indexOf(text)
    const answer = decodeDecision(text)
    const choiceText = answer.kind === 'text' ? text : ''
    // The question disappears from the page, so show the typed answer as a message.
    if (choiceIndex < 0 && choiceText.trim()) {
      this.settings.said?.push(choiceText)
      this.stream.emitOperation(`📌 你的回答：${choiceText.trim()}`)
    }
    question.resolve({ choiceIndex, choiceText, answer, timedOut: false })
    return true
  }
}

function interruptionError(): Error {
  return new Error('用户强制打断')
}
