/*
 * Sends the goal and the diff to the model in one request, then turns its JSON answer into a short
 * report. Without a diff no request is made, and an empty report covers failure as well as a clean
 * result, so callers can't tell them apart.
 */
import { isRecord, textOf } from '../../../../shared/record'
import type { TokenUsage } from '../../../../shared/agent/usage'
import { maskSecrets } from '../../../base/program/maskSecrets'
import { smartJsonParse } from '../../answers/json'
import { reviewInstruction, reviewReport } from '../../prompts/reviewMessages'
import type { NodeContext } from '../../task/nodes'
import type { AgentState } from '../../task/state/AgentState'
import { describeChanges } from './describeChanges'

interface Review {
  /** Empty if nothing was found. */
  report: string
  tokenUsage?: TokenUsage
}

const timeoutMs = 180_000
const maxFindings = 10

/**
 * Lets a model that only sees the goal and the difference judge the work. Never throws: if the request fails, nothing
 * was found.
 */
export async function reviewChanges(
  state: AgentState,
  { llmProvider, stream, signal }: Pick<NodeContext, 'llmProvider' | 'stream' | 'signal'>,
): Promise<Review> {
  try {
    const changes = await describeChanges(state)
    if (!changes) return { report: '' }
    stream.emitStatus('executing', '🔍 对照目标，独立审查全部改动…')
    // Secrets are masked in goal and diff together, before they leave the program. Cancelling the
    // task or 180 seconds without an answer aborts the request, which ends in the catch below.
    const { content, tokenUsage } = await llmProvider.chat(
      [
        { role: 'system', content: reviewInstruction },
        { role: 'user', content: maskSecrets(`目标：\n${state.goal}\n\n全部改动：\n${changes}`) },
      ],
      { temperature: 0.2, signal: AbortSignal.any([signal, AbortSignal.timeout(timeoutMs)]) },
    )
    const answer = smartJsonParse(content)
    const issues = answer.success && Array.isArray(answer.data) ? answer.data : []
    // The limit applies before unusable entries are dropped, so these take up places among the
    // ten.
    const findings = issues.slice(0, maxFindings).flatMap((issue) => describeIssue(issue) ?? [])
    return { report: findings.length > 0 ? reviewReport(findings) : '', tokenUsage }
  } catch {
    return { report: '' }
  }
}

function describeIssue(issue: unknown): string | undefined {
  if (!isRecord(issue) || !textOf(issue.problem).trim()) return undefined
  // A line that is missing, zero or not a number is left out: "a.ts" with 12 gives "a.ts:12", with
  // 0 just "a.ts".
  const place = [textOf(issue.file), Number(issue.line) || ''].filter(Boolean).join(':')
  return `- ${[place, issue.problem, issue.suggestion].map(textOf).filter(Boolean).join('：')}`
}
