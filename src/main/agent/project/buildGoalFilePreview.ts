import { stat } from 'node:fs/promises'
import { basename, join, relative, resolve, sep } from 'node:path'
import { isReadableDocument } from '../../../shared/isReadableDocument'
import { readDocument } from '../../base/documents/readDocument'
import { hiddenReviews } from '../../base/documents/reviews'
import { isFile } from '../../base/files/fileEntry'
import { expandHomePath, isNamedInside } from '../../base/files/paths'
import { readText } from '../../workspace/files/readText'
import { nameForPrograms } from '../../workspace/files/textFormat'
import { isPathAllowed } from '../../workspace/folders/pathRules'
import { findFilesNamed } from '../../workspace/locate/findFilesNamed'

const maxFiles = 8
const maxCharacters = 60_000

/**
 * Returns the content of the files that a goal mentions by path or full name, so that the model needn't guess or read
 * it. `room` is the maximum length in characters.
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
  const files = await filesNamedIn(goal, workspacePath)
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
  if (sections.length === 0) return ''
  return `## 任务点名文件的真实内容\n${sections.join('\n')}`
}

/** A larger document takes long to read, and the model can read it when it needs it. */
const largestDocument = 1_000_000

async function readContent(path: string): Promise<{ content: string; encoding?: string } | undefined> {
  if (isReadableDocument(path))
    return (await stat(path)).size <= largestDocument ? { content: await readDocument(path) } : undefined
  const read = await readText(path)
  return read.undecodable ? undefined : read
}

/** Matches a file name with an extension, optionally followed by a line number. */
const fileMention = /([^\s"'`“”「」<>|*?，。；：！？、（）()]{0,300}\.[A-Za-z][A-Za-z0-9]*)(?::(\d{1,6}))?/g

/**
 * Finds the files that a goal mentions, with the mentioned line. A path is resolved in the workspace first. Otherwise
 * it may omit its upper folders, if exactly one file of the project matches.
 */
async function filesNamedIn(goal: string, workspace: string): Promise<Map<string, number | undefined>> {
  const mentions = [...goal.matchAll(fileMention)].map(([, named = '', line]) => ({
    names: possibleNames(expandHomePath(named.replaceAll('\\', '/'))),
    line: line ? Number(line) : undefined,
  }))
  const existingPath = (names: string[]) => names.map((name) => resolve(workspace, name)).find(isFile)
  const unresolved = mentions.flatMap(({ names }) => (existingPath(names) ? [] : names))
  const namesakes =
    unresolved.length > 0
      ? await findFilesNamed(
          unresolved.map((name) => basename(name)),
          workspace,
        )
      : undefined
  const matching = (names: string[]) => {
    for (const name of names) {
      const ending = sep + join(name)
      const files = (namesakes?.get(basename(name)) ?? []).filter((path) => path.endsWith(ending))
      if (files.length > 0) return files.length === 1 ? files[0] : undefined
    }
    return undefined
  }
  const files = new Map<string, number | undefined>()
  for (const { names, line } of mentions) {
    const path = existingPath(names) ?? matching(names)
    if (path) files.set(path, line ?? files.get(path))
  }
  return files
}

/**
 * Returns the possible file names in a match. Chinese text often precedes a name without a space, so each Chinese
 * character may be the last one before the name.
 */
function possibleNames(named: string): string[] {
  const starts = [...named.matchAll(/[\u4e00-\u9fff]/g)].map(({ index }) => index + 1).slice(0, 20)
  return [0, ...starts].map((start) => named.slice(start)).filter((name) => !name.startsWith('.'))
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
