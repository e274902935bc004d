import { QUESTION_TOOLS, RESERVED_TOOLS } from '../../tools/registry/toolNames'
import type { ToolDefinition } from '../../tools/registry/types'

const workCategories = new Set(['doc-gen', 'code-task', 'tool-task'])

export function isOfferedIn(category: string, toolName: string): boolean {
  if (category === 'qa') return QUESTION_TOOLS.has(toolName)
  if (!workCategories.has(category)) return true
  return RESERVED_TOOLS[toolName]?.includes(category) ?? true
}

export function filterToolsByCategory(definitions: ToolDefinition[], category: string): ToolDefinition[] {
  return definitions.filter((definition) => isOfferedIn(category, definition.name))
}

export function formatToolsForPrompt(definitions: ToolDefinition[]): string {
  return definitions.map(describeTool).join('\n') || '(无可用工具)'
}

function describeTool({ name, description, input_schema: schema }: ToolDefinition): string {
  const properties = Object.entries(schema.properties ?? {}).map(([property, { description = '' }]) => {
    const need = schema.required?.includes(property) ? '必填' : '可选'
    return `  ${property}(${need}): ${description}`
  })
  return [`- ${name}: ${description}`, ...properties].join('\n')
}

/** How a call looks when it is written as text, shown by the first tool. */
export function formatToolExample(definitions: ToolDefinition[]): string {
  const tool = definitions[0]
  if (!tool) return '{"tool_calls": [{"function": {"name": "工具名", "arguments": "{}"}}]}'
  const schema = tool.input_schema
  const property = schema.required?.[0] ?? Object.keys(schema.properties ?? {})[0]
  const args = JSON.stringify(property === undefined ? {} : { [property]: '示例值' })
  return JSON.stringify({ tool_calls: [{ function: { name: tool.name, arguments: args } }] }, null, 2)
}
