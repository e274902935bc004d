import { contentOf } from './messageContent'
import type { ContentBlock, LLMMessage, ToolCall } from './types'

/**
 * Makes a message list acceptable to any service: each tool call is followed by its result, no result is without its
 * call, and no message is blank.
 */
export function repairMessages(messages: LLMMessage[]): LLMMessage[] {
  return messages.flatMap((message, at) => {
    if (message.role === 'tool') return []
    const calls = message.tool_calls ?? []
    if (calls.length > 0) return [message, ...resultsOf(calls, messages, at + 1)]
    return isBlank(contentOf(message)) ? [] : [message]
  })
}

/**
 * Returns the results of calls. They are before the next message with calls, possibly with other messages in between.
 */
function resultsOf(calls: ToolCall[], messages: LLMMessage[], from: number): LLMMessage[] {
  const results = new Map<string | undefined, LLMMessage>()
  for (let at = from; at < messages.length; at++) {
    const message = messages[at]
    if (message?.tool_calls && message.tool_calls.length > 0) break
    if (message?.role === 'tool') results.set(message.tool_call_id, message)
  }
  return calls.map(
    (call) => results.get(call.id) ?? { role: 'tool', tool_call_id: call.id, content: '（未执行）' },
  )
}

function isBlank(content: string | ContentBlock[]): boolean {
  return typeof content === 'string' ? content.trim() === '' : content.length === 0
}
