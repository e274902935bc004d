import type { Chunk } from '../../cloud/local/chat/connectedModel'
import type { ChatOptions, ChatResult } from '../request/types'
import { usageInChunk } from '../request/usage'

type Delta = Chunk['choices'][number]['delta']

/** Returns callbacks that convert each piece of an answer to the wire format of chat completions. */
export function chunkCallbacks(model: string, onChunk: (chunk: Chunk) => void): ChatOptions {
  const send = (delta: Delta) => onChunk({ model, choices: [{ index: 0, delta, finish_reason: null }] })
  return {
    onStream: (content) => send({ content }),
    onThinking: (reasoning_content) => send({ reasoning_content }),
    onToolCallPiece({ index, id, name, arguments: text, extra: extra_content }) {
      const begun = name ? { id, type: 'function' } : {}
      const called = { ...(name && { name }), arguments: text }
      send({ tool_calls: [{ index, ...begun, function: called, extra_content }] })
    },
  }
}

/** Returns the last chunk, with the thinking to send back, the reason why the answer ended and the token count. */
export function lastChunk(result: ChatResult): Chunk {
  const { modelName: model, finishReason, tokenUsage, thinking, hasToolsInText } = result
  const delta = thinking ? { reasoning_details: [thinking] } : {}
  const choices = [{ index: 0, delta, finish_reason: finishReason || 'stop' }]
  return { model, choices, ...usageInChunk(tokenUsage), ...(hasToolsInText && { tools_in_text: true }) }
}

/** Returns the whole answer as one object, for requests without streaming. */
export function wholeCompletion(result: ChatResult): object {
  const { content, reasoningContent: reasoning_content, toolCalls, finishReason } = result
  const tool_calls = toolCalls.map(({ id, type, function: called }) => ({ id, type, function: called }))
  const message = {
    role: 'assistant',
    content,
    reasoning_content,
    ...(tool_calls.length > 0 && { tool_calls }),
  }
  return {
    object: 'chat.completion',
    model: result.modelName,
    choices: [{ index: 0, message, finish_reason: finishReason || 'stop' }],
    ...usageInChunk(result.tokenUsage),
  }
}
