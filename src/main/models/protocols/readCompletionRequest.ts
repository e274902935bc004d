/*
 * Reads a chat-completions request without trusting its shape, and returns messages and options
 * for a model client. Lists are filtered down to records before their entries are read, and
 * options with an unexpected type are left out instead of causing an error. Calls, thinking and
 * tools each have their own reader, which fills gaps with empty values or returns nothing.
 */
import { isRecord, type JsonRecord } from '../../../shared/record'
import type { ChatOptions, ContentBlock, LLMMessage, OfferedTool, Thinking, ToolCall } from '../request/types'

/** Converts a request in the wire format of chat completions to the arguments of a model client. */
export function readCompletionRequest(request: JsonRecord): { messages: LLMMessage[]; options: ChatOptions } {
  const {
    temperature,
    max_tokens: maxTokens,
    thinking,
    enable_thinking,
    tool_choice,
    response_format,
  } = request
  // Clients switch thinking off in either of two ways, and one is enough. A request to switch it
  // on sets no option.
  const isThinkingOff = isRecord(thinking) && thinking.type === 'disabled'
  const isJson = isRecord(response_format) && response_format.type === 'json_object'
  // Spreading false adds nothing, so an unusable option has no key at all. A tool_choice of auto,
  // or one that names a function, is dropped in this way.
  return {
    messages: recordsIn(request.messages).map(readMessage),
    options: {
      tools: recordsIn(request.tools).flatMap(readTool),
      ...(typeof temperature === 'number' && { temperature }),
      ...(typeof maxTokens === 'number' && { maxTokens }),
      ...((isThinkingOff || enable_thinking === false) && { withoutReasoning: true }),
      ...((tool_choice === 'none' || tool_choice === 'required') && { tool_choice }),
      ...(isJson && { responseFormat: { type: 'json_object' } }),
    },
  }
}

function readMessage(message: JsonRecord): LLMMessage {
  const { role, content, tool_call_id: id } = message
  const calls = recordsIn(message.tool_calls).map(readCall)
  const thinking = readThinking(message)
  // Roles outside the three, such as developer, become system. Null content, common beside tool
  // calls, becomes an empty string.
  return {
    role: role === 'assistant' || role === 'tool' || role === 'user' ? role : 'system',
    content: Array.isArray(content) ? (content as ContentBlock[]) : String(content ?? ''),
    ...(calls.length > 0 && { tool_calls: calls }),
    ...(thinking && { thinking }),
    ...(typeof id === 'string' && { tool_call_id: id }),
  }
}

/** Reads the thinking in the form in which `lastChunk` has sent it, or as other programs return it. */
function readThinking({ reasoning_content, reasoning_details }: JsonRecord): Thinking | undefined {
  const [sent] = recordsIn(reasoning_details)
  // The first record counts if it has returnsTo, and it takes precedence over reasoning_content.
  // Details in another form are ignored.
  if (sent?.returnsTo) return sent as Thinking
  return typeof reasoning_content === 'string' ? { fields: { reasoning_content } } : undefined
}

/**
 * Missing fields become empty strings, so later code can rely on strings. Extra data is kept even
 * if it is null.
 */
function readCall({ id, function: called, extra_content: extra }: JsonRecord): ToolCall {
  const { name, arguments: text } = isRecord(called) ? called : {}
  return {
    id: String(id ?? ''),
    type: 'function',
    function: { name: String(name ?? ''), arguments: String(text ?? '') },
    ...(extra !== undefined && { extra }),
  }
}

/**
 * Returns a list so that flatMap drops tools without a usable name. A tool without parameters gets
 * a schema for an empty object.
 */
function readTool({ function: tool }: JsonRecord): OfferedTool[] {
  if (!isRecord(tool) || typeof tool.name !== 'string') return []
  const { name, description, parameters } = tool
  return [
    {
      name,
      description: String(description ?? ''),
      input_schema: isRecord(parameters) ? parameters : { type: 'object', properties: {} },
    },
  ]
}

/**
 * Anything but an array counts as empty, and entries that aren't records are dropped, so the
 * readers can destructure what they get.
 */
function recordsIn(list: unknown): JsonRecord[] {
  return Array.isArray(list) ? list.filter(isRecord) : []
}
