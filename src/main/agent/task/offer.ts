import type { ToolDefinition } from '../../tools/registry/types'

/** Tools that only some categories get; in the others every tool but these is offered. */
const reservedTools: Record<string, string[]> = {
  'code-exec': ['code-task', 'tool-task'],
  'image-gen': ['tool-task'],
}

const workCategories = new Set(['doc-gen', 'code-task', 'tool-task'])

/** A question gets what helps to look things up, and the common file tools. */
const questionTools = new Set([
  'shell-exec',
  'http-client',
  'file-read',
  'file-write',
  'file-append',
  'file-delete',
  'file-list',
  'code-insert',
  'replace-in-file',
  'write-to-file',
  'apply-patch',
  'file-search',
  'content-search',
  'read_file',
  'read_text_file',
  'read_multiple_files',
  'read_media_file',
  'screenshot-page',
  'write_file',
  'edit_file',
  'create_directory',
  'list_directory',
  'list_directory_with_sizes',
  'directory_tree',
  'file-list-tree',
  'move_file',
  'search_files',
  'get_file_info',
  'list_allowed_directories',
  'create_or_update_file',
  'no_action_needed',
  'task_complete',
  'task_incomplete',
  'web_fetch',
  'web-browse',
])

export function isOfferedIn(category: string, toolName: string): boolean {
  if (category === 'qa') return questionTools.has(toolName)
  if (!workCategories.has(category)) return true
  return reservedTools[toolName]?.includes(category) ?? true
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
