import { stat } from 'node:fs/promises'
import { relative } from 'node:path'
import { isReadableDocument } from '../../../shared/isReadableDocument'
import { readDocument } from '../../base/documents/readDocument'
import { hiddenReviews } from '../../base/documents/reviews'
import { isNamedInside } from '../../base/files/paths'
import { readText } from '../../workspace/files/readText'
import { nameForPrograms } from '../../workspace/files/textFormat'
import { isPathAllowed } from '../../workspace/folders/pathRules'
import { filesNamedIn, listNamesakes } from './namedFiles'

const maxFiles = 8
const maxCharacters = 60_000

/**
 * Returns the content of the files that a goal mentions by path or full name, so that the model needn't guess or read
 * it, and the places of those that exist several times. `room` is the maximum length in characters.
 */
export async function buildGoalFilePreview(
  goal: string,
  workspacePath: string,
  allowedPaths: readonly string[] = [],
  room = Infinity,
): Promise<string> {
  if (!workspacePath) return ''
  const sections: string[] = []
  let left = Math.min(room, maxCharacters)
  const { files, namesakes } = await filesNamedIn(goal, workspacePath)
  const open = [...files].filter(([path]) => isPathAllowed(path, workspacePath, allowedPaths))
  for (const [path, line] of open.slice(0, maxFiles)) {
    const read = await readContent(path).catch(() => undefined) // too large, or no read permission
    if (!read?.content) continue
    const { encoding = 'UTF-8' } = read
    const name = isNamedInside(workspacePath, path) ? relative(workspacePath, path) : path
    const label = encoding === 'UTF-8' ? name : `${name}（${nameForPrograms(encoding)} 编码）`
    const content = excerptOf(read.content, line, Math.min(left, maxWholeLength))
    left -= content.length
    if (left < 0 && sections.length > 0) break
    sections.push(`### 文件真实内容预览：${label}\n\`\`\`\n${content}\n\`\`\``)
  }
  const lists = [...namesakes].map(([name, paths]) => listNamesakes(name, paths, workspacePath))
  const contents = `## 任务点名文件的真实内容\n${sections.join('\n')}\n（以上是现在的内容；你之后改过的文件以改后的内容为准。）`
  return [...lists, ...(sections.length > 0 ? [contents] : [])].join('\n\n')
}

/** A larger document takes long to read, and the model can read it when it needs it. */
const largestDocument = 1_000_000

async function readContent(path: string): Promise<{ content: string; encoding?: string } | undefined> {
  if (isReadableDocument(path))
    return (await stat(path)).size <= largestDocument ? { content: await readDocument(path) } : undefined
  const read = await readText(path)
  return read.undecodable ? undefined : read
}

const linesAround = 120
const maxWholeLength = 24_000
const maxBeginningLength = 6000

/**
 * Returns the part of a file around a line. Without a line, returns the whole content, or the beginning of a file that
 * is longer than `longest`.
 */
function excerptOf(content: string, line: number | undefined, maxLength: number): string {
  const lines = content.split('\n')
  const isInFile = line !== undefined && line >= 1 && line <= lines.length
  if (!isInFile && content.length <= maxLength) return content
  const start = isInFile ? Math.max(0, line - 1 - linesAround) : 0
  const end = isInFile
    ? Math.min(lines.length, line + linesAround)
    : countFittingLines(lines, Math.min(maxLength, maxBeginningLength))
  const hidden = hiddenReviews(content, end + 1)
  return [
    ...(start > 0 ? [`…(前 ${start} 行省略)…`] : []),
    ...lines.slice(start, end),
    ...(end < lines.length
      ? [
          `…(后 ${lines.length - end} 行省略，可用 file-read 从第 ${end + 1} 行读起${hidden && `；${hidden}`})…`,
        ]
      : []),
  ].join('\n')
}

/** Returns how many whole lines fit into `room` characters, at least one. */
function countFittingLines(lines: string[], room: number): number {
  let left = room
  const end = lines.findIndex((line) => (left -= line.length + 1) < 0)
  return end < 0 ? lines.length : Math.max(1, end)
}
