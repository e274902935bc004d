import type { Lesson } from '../../../shared/hostApi/memory'

const maxAnswerLength = 500
const maxExcerptLength = 40
const likedSummary = '用户认可回答：'
const dislikedSummary = '用户不认可回答：'
const answerTitle = '回答内容：'

/** Returns the lesson under which a vote on an answer is stored. */
export function lessonOfVote(isLiked: boolean, answer: string) {
  const text = answer.slice(0, maxAnswerLength)
  return {
    category: 'user-preference',
    summary: `${isLiked ? likedSummary : dislikedSummary}${text.slice(0, maxExcerptLength)}`,
    detail: isLiked
      ? `用户认为该回答符合预期，请继续保持类似方式。${answerTitle}${text}`
      : `用户认为该回答不符合预期，请避免类似方式。${answerTitle}${text}`,
  } as const
}

const isLiked = ({ summary }: Pick<Lesson, 'summary'>) => summary.startsWith(likedSummary)

export const isVote = (lesson: Pick<Lesson, 'summary'>): boolean =>
  isLiked(lesson) || lesson.summary.startsWith(dislikedSummary)

/** Describes votes for the model. The answers may mention work that was undone since. */
export function describeVotes(votes: readonly Lesson[]): string {
  const lines = votes.map((vote) => {
    const answer = (vote.detail ?? vote.summary).split(answerTitle)[1] ?? ''
    return `- ${isLiked(vote) ? '喜欢' : '不喜欢'}：「${answer.slice(0, 150)}」`
  })
  return `## 用户评价过的回答
（只说明用户当时喜欢怎样的回答；里面提到的文件和改动现在可能已经不同，或者不在了）
${lines.join('\n')}`
}
