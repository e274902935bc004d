import type { BaseTool } from '../../../tools/registry/BaseTool'
import type { CallEffects, ToolResult } from '../../../tools/registry/types'

interface AnsweredCall {
  tool: Partial<Pick<BaseTool, 'showsFiles' | 'makesDocuments'>> | undefined
  effects: CallEffects
}

/** The maximum length of a command's output. Of a longer one, the beginning and the end are kept. */
const maxOutputLength = 30_000
/** The maximum length of a file's content. For a longer one, the model is told how to read the rest. */
export const maxReadLength = 30_000
const keptStart = 3000
const keptEnd = 7000

/**
 * Fields that only the page needs. For a new document the content is also left out, because the model has just written
 * it.
 */
const pageFields = ['_backupId', '_isUnchanged', 'htmlContent']
const documentFields = [...pageFields, 'content']

/** Returns the text of a result for the model. */
export function resultText(result: ToolResult, call: AnsweredCall): string {
  if (typeof result === 'string') return shortened(result, call)
  const left = call.tool?.makesDocuments ? documentFields : pageFields
  const fieldsForModel = Object.fromEntries(Object.entries(result).filter(([name]) => !left.includes(name)))
  const text = JSON.stringify(fieldsForModel, null, 2)
  if (text.length <= maxOutputLength || !('exitCode' in fieldsForModel)) return shortened(text, call)
  const shorter = Object.entries(fieldsForModel).map(([name, value]) => [name, withoutMiddle(value)])
  return shortened(JSON.stringify(Object.fromEntries(shorter), null, 2), call)
}

/**
 * Shortens a result. Contents of files and commands may be long; search results are cut earlier, because the model
 * should rather refine the search.
 */
function shortened(text: string, { tool, effects }: AnsweredCall): string {
  const isReading = !tool || tool.showsFiles || effects.usesNetwork || effects.canWriteAnything
  const cut = isReading
    ? truncateToolResultForLLM(text, maxReadLength, 29_000)
    : truncateToolResultForLLM(text, 5000)
  return tool?.showsFiles && cut !== text ? cut + buildReadResumeHint(text) : cut
}

const cutMark = '... [截断]'
const maxErrorLength = 2000

/** Shortens a result. Long fields are cut first, so that it stays valid JSON. */
export function truncateToolResultForLLM(text: string, max: number, fieldMax = 500): string {
  if (text.length <= max) return text
  const value = parsed(text)
  if (value) {
    const fields = Object.entries(value).map(([name, field]) => {
      const limit = /^(?:error|stderr)$/.test(name) ? Math.max(fieldMax, maxErrorLength) : fieldMax
      const isLong = typeof field === 'string' && field.length > limit
      return [name, isLong ? cutAt(field, limit) + cutMark : field]
    })
    const shorter = JSON.stringify(Object.fromEntries(fields), null, 2)
    if (shorter.length <= max) return shorter
  }
  return `${cutAt(text, max)}... [已截断，原始 ${text.length} 字符]`
}

function parsed(text: string): object | undefined {
  try {
    const value: unknown = JSON.parse(text)
    return typeof value === 'object' && value !== null ? value : undefined
  } catch {
    return undefined
  }
}

/** Cuts a text, but not in the middle of an emoji, because some services reject that. */
function cutAt(text: string, length: number): string {
  return text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '')
}

/** Tells the model how to read the rest of the file. */
function buildReadResumeHint(result: string): string {
  const { path, nextOffset } = (parsed(result) ?? {}) as { path?: unknown; nextOffset?: unknown }
  const offset = nextOffset ?? '<上面已显示内容的最后一行的行号 + 1>'
  return `\n\n[内容没有显示完] 接着读：file-read ${JSON.stringify({ path, offset, limit: 150 })}（offset 和 limit 按行计数）`
}

/** Removes the middle of a long output, because its end usually contains the result. */
function withoutMiddle(value: unknown): unknown {
  if (typeof value !== 'string' || value.length <= keptStart + keptEnd) return value
  const left = value.length - keptStart - keptEnd
  const end = value.slice(-keptEnd).replace(/^[\uDC00-\uDFFF]/, '')
  return `${cutAt(value, keptStart)}\n…（中间省略 ${left} 个字符）…\n${end}`
}
