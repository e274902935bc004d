import { textOf } from './messageContent'
import type { LLMMessage, OfferedTool } from './types'

/**
 * Converts a conversation for models without tool calls: the tools are described in a system message, and earlier
 * calls and results become plain messages. The model then ends its answer with its calls as JSON.
 */
export function writeToolsInText(messages: LLMMessage[], tools: OfferedTool[]): LLMMessage[] {
  const names = new Map<string | undefined, string>()
  const plain = messages.map((message): LLMMessage => {
    for (const call of message.tool_calls ?? []) names.set(call.id, call.function.name)
    if (message.role === 'tool')
      return {
        role: 'user',
        content: `工具 ${names.get(message.tool_call_id) ?? ''} 返回：\n${textOf(message)}`,
      }
    if (!message.tool_calls || message.tool_calls.length === 0) return message
    const calls = message.tool_calls.map((call) => ({ function: call.function }))
    return {
      role: 'assistant',
      content: `${textOf(message)}\n\`\`\`json\n${JSON.stringify({ tool_calls: calls })}\n\`\`\``.trim(),
    }
  })
  return tools.length > 0 ? [{ role: 'system', content: toolGuide(tools) }, ...plain] : plain
}

function toolGuide(tools: OfferedTool[]): string {
  const list = tools.map(
    (tool) => `- ${tool.name}: ${tool.description}\n  参数: ${JSON.stringify(tool.input_schema)}`,
  )
  return `你可以使用下面的工具。需要调用时，用下面这样的 JSON 代码块结束回答，然后停下等待结果。写在别处的只是示例，不会执行：
\`\`\`json
{"tool_calls": [{"function": {"name": "工具名", "arguments": {"参数名": "值"}}}]}
\`\`\`
可用工具：
${list.join('\n')}`
}
