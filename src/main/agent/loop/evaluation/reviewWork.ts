import { reviewFailed, reviewIssue } from '../../prompts/evaluationMessages'
import type { Objection } from '../closing/objections'
import type { LoopRun } from '../LoopRun'
import type { LoopState } from '../LoopState'
import { reviewRoundChanges } from '../review/reviewRoundChanges'

/** What the reviews of a run have found. */
export interface Reviews {
  /** How often the work was sent back for it. */
  sendBacks: number
  /** For each finding of the last one, how many reviews in a row have had it. */
  repeats: Readonly<Record<string, number>>
}

export const noReviews: Reviews = { sendBacks: 0, repeats: {} }

/** A reviewer always finds something: after this the work is judged by what runs. */
const mostSendBacks = 2

interface FailedReview {
  reviews: Reviews
  objection: Objection
}

/** Has somebody else read the code that was written; nothing when it may stand. */
export async function reviewWork(
  { reviews, records }: LoopState,
  { llmProvider, task, signal, stream }: LoopRun,
): Promise<FailedReview | undefined> {
  if (reviews.sendBacks >= mostSendBacks) return undefined
  const { goal, workspacePath, allowedPaths } = task
  const changes = { llmProvider, goal, workspacePath, allowedPaths, toolRecords: records, signal }
  const { status, summary, issues } = await reviewRoundChanges(changes)
  if (status === 'PASS') return undefined
  const repeats: Record<string, number> = {}
  const lines = issues.map((issue, at) => {
    const key = `${issue.file}:${issue.line || '?'}::${issue.dimension}`
    repeats[key] = (reviews.repeats[key] ?? 0) + 1
    return reviewIssue(issue, `${at + 1}/${issues.length}`, repeats[key])
  })
  const list = lines.join('\n')
  const shown = list && `\n\`\`\`\n${list}\n\`\`\`\n`
  stream.emitStream(`\n## ⚠️ 代码审查未通过（${status}）\n${summary}\n${shown}\n`, 'execute')
  return {
    reviews: { sendBacks: reviews.sendBacks + 1, repeats },
    objection: {
      order: reviewFailed(status, summary, list),
      notice: '❌ 代码审查未通过，注入问题继续修复',
    },
  }
}
