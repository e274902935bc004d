import { randomUUID } from 'node:crypto'
import type { DecisionPrompt, DecisionResult } from '../../../shared/agent/events'
import type { Unsubscribe } from '../../../shared/result'
import { currentTask } from '../../base/program/taskContext'
import type { StreamingManager } from './stream'
import { HeldByTasks } from './heldByTasks'

interface DecisionRequest extends Omit<DecisionPrompt, 'promptId' | 'taskId'> {
  /** After so long the question answers itself with `timedOut` and says so; without it, it waits. */
  timeout?: { ms: number; notice: string }
}

interface OpenQuestion {
  options: string[]
  resolve(answer: DecisionResult): void
}

const unanswered: DecisionResult = { choiceIndex: -1, choiceText: '', timedOut: true }

/** Asks the user of one task, and holds each question until its answer comes. */
export class HumanDecisionManager {
  /** By id, in the order in which they were asked. */
  private readonly open = new Map<string, OpenQuestion>()

  constructor(private stream: StreamingManager) {}

  /** From now on questions go out through another stream. */
  setStream(stream: StreamingManager): void {
    this.stream = stream
  }

  /** Rejects when the task is stopped. */
  async requestDecision(request: DecisionRequest): Promise<DecisionResult> {
    const signal = currentTask()?.signal
    if (signal?.aborted) throw interrupted()
    const { timeout, ...question } = request
    const promptId = randomUUID()
    const answered = new AbortController()
    let timer: NodeJS.Timeout | undefined
    const answer = new Promise<DecisionResult>((resolve, reject) => {
      this.open.set(promptId, { options: request.options, resolve })
      signal?.addEventListener('abort', () => reject(interrupted()), { signal: answered.signal })
      if (timeout) timer = setTimeout(() => resolve(unanswered), timeout.ms)
    })
    try {
      this.stream.emitUserPrompt({ promptId, taskId: this.stream.taskId, ...question })
      const result = await answer
      if (timeout && result.timedOut) this.stream.emitOperation(timeout.notice)
      return result
    } finally {
      this.open.delete(promptId)
      this.stream.emit('question_closed', { id: promptId })
      answered.abort()
      clearTimeout(timer)
    }
  }

  /** Without an id the newest question is meant. False when no such question waits. */
  answer(text: string, index?: number, promptId = [...this.open.keys()].at(-1)): boolean {
    const question = promptId === undefined ? undefined : this.open.get(promptId)
    if (!question) return false
    const choiceIndex = Number.isInteger(index) ? Number(index) : question.options.indexOf(text)
    question.resolve({ choiceIndex, choiceText: text, timedOut: false })
    return true
  }
}

const asking = new HeldByTasks<HumanDecisionManager>()

/** Lets the page answer the questions that a task asks while it runs. */
export function registerDecisions(taskId: string, decisions: HumanDecisionManager): Unsubscribe {
  return asking.hold(taskId, decisions)
}

/** Answers a question of the task or of one that runs inside it. False when no such question waits. */
export function answerDecision(taskId: string, text: string, index?: number, promptId?: string): boolean {
  return asking.of(taskId).some((decisions) => decisions.answer(text, index, promptId))
}

function interrupted(): Error {
  return new Error('用户强制打断')
}
