import type { Conversation } from '../../../shared/conversation'

const BEFORE = 12
const LONGEST_EXCERPT = 120

/** Where all the words were said together last, in an excerpt; the beginning of the conversation when its title has them. */
export function findWords({ title, messages }: Conversation, words: string[]): string | undefined {
  const hasAll = (text = '') => {
    const plain = text.toLowerCase()
    return words.every((word) => plain.includes(word))
  }
  const said = messages.findLast(({ content }) => hasAll(content))
  if (said) return excerptOf(said.content, words)
  return hasAll(title) ? excerptOf(messages[0]?.content ?? '', []) : undefined
}

function excerptOf(content: string, [word = '']: string[]): string {
  const at = Math.max(0, content.toLowerCase().indexOf(word) - BEFORE)
  const excerpt = content.slice(at, at + LONGEST_EXCERPT).replace(/\s+/g, ' ')
  return at > 0 ? `…${excerpt}` : excerpt
}
