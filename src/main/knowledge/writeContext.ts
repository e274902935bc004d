import type { RetrievalResult } from '../../shared/hostApi/knowledge'

const heading = '以下是相关知识库内容，请根据这些信息回答问题：'
const charactersPerToken = 2

/** Joins passages to a text for a model. Uses the best matches that fit into the token limit. */
export function writeContext(passages: RetrievalResult[], maxTokens: number): string {
  if (passages.length === 0) return ''
  let room = maxTokens * charactersPerToken
  const blocks: string[] = []
  for (const { source, score, content } of passages) {
    const block = `[来自 ${source}] (相关性: ${Math.round(score * 100)}%)\n${content}`
    room -= block.length
    if (room < 0) break
    blocks.push(block)
  }
  return `${heading}\n\n${blocks.join('\n\n---\n\n')}`
}
