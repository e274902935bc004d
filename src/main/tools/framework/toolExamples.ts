import type { ToolArgs } from './types'

interface ToolUsage {
  examples?: ToolArgs[]
  notes?: string
}

/** How each tool is called well: models follow an example more surely than a description. */
const TOOL_USAGE: Record<string, ToolUsage> = {
  'file-read': { examples: [{ path: 'src/foo.ts' }, { path: 'docs/readme.md' }] },
  'file-write': { examples: [{ path: 'src/foo.ts', content: '完整文件内容（将覆盖原文件）' }] },
  'file-list': { examples: [{ path: '.' }, { path: 'src', recursive: true }] },
  'file-search': { examples: [{ pattern: '*.ts' }, { path: 'src', pattern: '*.vue' }] },
}

/** The table's examples; without any, the list that a schema brings along. */
export function getToolExamples(name: string, fallback?: unknown): unknown[] {
  const known = usageOf(name)?.examples
  if (known && known.length > 0) return known
  return Array.isArray(fallback) ? fallback : []
}

export function getToolNotes(name: string): string {
  return usageOf(name)?.notes ?? ''
}

function usageOf(name: string): ToolUsage | undefined {
  return Object.hasOwn(TOOL_USAGE, name) ? TOOL_USAGE[name] : undefined
}
