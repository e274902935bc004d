import { addUsage, noUsage } from '../../../shared/agent/usage'
import type { Requirement } from '../../../shared/agent/work'
import { messageOf } from '../../../shared/result'
import type { LLMMessage } from '../../models/request/types'
import { otherPlanPrompt, planRemarkPrompt } from '../prompts/planMessages'
import type { NodeContext } from '../task/nodes'
import type { AgentState } from '../task/state/AgentState'
import { AnswerStream } from '../task/stream/AnswerStream'
import { analysisRequest } from './analysisRequest'
import { planLines, shownSteps } from './buildPlanFromRequirements'
import { type Analysis, readAnalysis, singleRequirement } from './readAnalysis'
import { type PlanReply, readPlanReply } from './readPlanReply'

const timeoutMs = 120_000

/**
 * Plans a goal together with the model. Each request continues the conversation about the plan, so that the model knows
 * what the user is talking about.
 */
export class Planner {
  tokenUsage = noUsage
  private messages: LLMMessage[] = []

  constructor(
    private readonly state: AgentState,
    private readonly context: NodeContext,
  ) {}

  /**
   * Splits the goal into requirements. If that fails, the whole goal is a single requirement. A task that was
   * interrupted while the user was asked about its plan keeps that plan.
   */
  async plan(): Promise<Analysis> {
    const { goal, requirements } = this.state
    try {
      this.messages = await analysisRequest(this.state)
      if (requirements.length > 0) {
        this.messages.push({ role: 'assistant', content: JSON.stringify({ requirements }) })
        return { understanding: goal, requirements }
      }
      return readAnalysis(await this.ask(), goal)
    } catch (error) {
      this.context.stream.emitOperation(`⚠️ 需求分析失败（${messageOf(error)}），使用单需求兜底`)
      return { understanding: goal, requirements: [singleRequirement(goal)] }
    }
  }

  /** Returns a different plan, or the same one if the request fails. */
  async replace(plan: Analysis): Promise<Analysis> {
    const answer = await this.tryToAsk(otherPlanPrompt(planLines(plan.requirements)))
    return answer ? readAnalysis(answer, this.state.goal) : plan
  }

  /** Finds out what the user means by a remark about the plan. If the request fails, the plan stays as it is. */
  async discuss(requirements: Requirement[], remark: string): Promise<PlanReply> {
    const hasSteps = shownSteps(requirements).length > 0
    const answer = await this.tryToAsk(planRemarkPrompt(planLines(requirements), remark, hasSteps))
    return readPlanReply(answer, requirements)
  }

  private async tryToAsk(content: string): Promise<string> {
    const before = this.messages
    this.messages = [...before, { role: 'user', content }]
    try {
      return await this.ask()
    } catch (error) {
      this.context.signal.throwIfAborted()
      this.messages = before
      this.context.stream.emitOperation(`⚠️ 计划没有变，因为请求失败了：${messageOf(error)}`)
      return ''
    }
  }

  /**
   * Aborts the request after a timeout. Otherwise a service that handles one request at a time would delay the task's
   * next one.
   */
  private async ask(): Promise<string> {
    const { llmProvider, stream, signal } = this.context
    const late = AbortSignal.timeout(timeoutMs)
    const answerStream = new AnswerStream(stream, { answer: '', thinking: 'graph-thinking-analyze' })
    try {
      const { content, tokenUsage = noUsage } = await llmProvider.chat(this.messages, {
        ...answerStream.options,
        onStream: undefined, // the answer is JSON, which the user shouldn't see
        temperature: 0.3,
        maxTokens: 8192,
        signal: AbortSignal.any([signal, late]),
      })
      stream.accumulateTokenUsage(tokenUsage)
      this.tokenUsage = addUsage(this.tokenUsage, tokenUsage)
      this.messages = [...this.messages, { role: 'assistant', content }]
      return content
    } catch (error) {
      throw late.aborted && !signal.aborted ? new Error(`需求分析超时（${timeoutMs / 1000}s）`) : error
    } finally {
      answerStream.end()
    }
  }
}
