import { isReadableDocument } from '../../../../shared/isReadableDocument'
import { readDocument } from '../../../base/documents/readDocument'
import { readText } from '../../../workspace/files/readText'
import type { CallEnvironment, PreparedCall } from '../PreparedCall'

const maxShownLength = 4000

/** Returns the current content of a file after several consecutive failed edits. */
export async function editFailureGuide(
  { args, effects }: PreparedCall,
  { memory }: CallEnvironment,
): Promise<string> {
  const [target] = effects.writes
  if (!target) return ''
  const count = (memory.failedEdits.get(target) ?? 0) + 1
  memory.failedEdits.set(target, count)
  if (count < 2) return ''
  const content = await textOf(target).catch(() => '')
  return (
    content && shownContent(`「${target}」已连续编辑失败 ${count} 次`, content, String(args.oldString ?? ''))
  )
}

/** Returns the text that `file-read` would show; empty for images and archives. */
async function textOf(path: string): Promise<string> {
  if (isReadableDocument(path)) return readDocument(path)
  const { content, undecodable } = await readText(path)
  return undecodable ? '' : content
}

function shownContent(problem: string, content: string, oldString: string): string {
  const lines = content.split('\n')
  const first = firstLineShown(lines, oldString)
  const text = lines.slice(first).join('\n')
  const shown =
    text.length > maxShownLength ? `${text.slice(0, maxShownLength)}\n...（文件过长已截断）` : text
  const from = first > 0 ? `，从第 ${first + 1} 行起` : ''
  return `\n\n${problem}。它现在的内容${from}：\n${shown}`
}

const linesBefore = 10

/** Returns the first line to show: a few lines before the first line that the edit mentions, or the beginning. */
function firstLineShown(lines: string[], oldString: string): number {
  const editedLines = new Set(oldString.split('\n').map((line) => line.trim()))
  const found = lines.findIndex((line) => line.trim().length > 5 && editedLines.has(line.trim()))
  return Math.max(0, found - linesBefore)
}
