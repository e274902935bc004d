import type { LLMMessage } from '../../llm/types'

/** The words of a message, without its images. */
export function messageText({ content }: LLMMessage): string {
  if (typeof content === 'string') return content
  return content.map((block) => (block.type === 'text' ? block.text : '')).join('')
}
