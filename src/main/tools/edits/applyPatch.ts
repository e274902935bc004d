import { joinLines, lineEndOf, withLineEnds } from '../../workspace/files/lines'
import { splitLines } from '../../../shared/text/splitLines'

interface Hunk {
  /** The number of old lines before this hunk according to its header. Some headers contain no line numbers. */
  linesBefore?: number
  oldCount?: number
  newCount?: number
  lines: HunkLine[]
  /** Whether the patch says that the old file has no newline at its end. */
  oldLacksFinalNewline?: boolean
  newLacksFinalNewline?: boolean
}

interface HunkLine {
  kind: ' ' | '-' | '+'
  text: string
  /** Whether it is an empty line without the leading space: either context or only the end of the patch. */
  isEmptyLine?: boolean
}

const HEADER = /^@@ -(\d+)(?:,(\d+))? \+\d+(?:,(\d+))? @@/
/**
 * Matches lines that end a hunk, including those that some models write around a patch, such as "*** Begin Patch".
 */
const AFTER_HUNK = /^(diff |index |Index: |={9,}$|\*\*\* (Begin|End|Update|Add|Delete) )/
const FILE = /^(\+\+\+ |\*\*\* Update File)/
const WHOLE_FILE = /^((---|\+\+\+) \/dev\/null|\*\*\* (Add|Delete) File)/

/**
 * Applies a unified diff to a text. Each hunk is applied at the line in its header or else at the only position that
 * matches. Throws without changing anything if a hunk doesn't match.
 */
export function applyPatch(text: string, patch: string): { text: string; hunks: number } {
  const hunks = parsePatch(patch)
  const lines = splitLines(text)
  const lineEnd = lineEndOf(text)
  const plain = lines.map((line) => line.replace(/\r?\n$/, ''))
  const placed = hunks.map((hunk, index) => ({ hunk, at: placeOf(hunk, plain, index + 1) }))
  placed.sort((a, b) => a.at - b.at)
  let endsWithLineEnd = text === '' || text.endsWith('\n')
  const result: string[] = []
  let done = 0
  for (const { hunk, at } of placed) {
    if (at < done) throw new Error('补丁中有互相重叠的段，未做任何修改')
    while (done < at) result.push(lines[done++]!)
    for (const { kind, text } of hunk.lines) {
      if (kind === '+') result.push(text + lineEnd)
      else if (kind === ' ') result.push(lines[done++]!)
      else done++
    }
    if (done === lines.length && (hunk.newLacksFinalNewline || hunk.oldLacksFinalNewline))
      endsWithLineEnd = !hunk.newLacksFinalNewline
  }
  while (done < lines.length) result.push(lines[done++]!)
  return { text: joinLines(result, lineEnd, endsWithLineEnd), hunks: hunks.length }
}

function placeOf(hunk: Hunk, file: readonly string[], number: number): number {
  const old = hunk.lines.filter(({ kind }) => kind !== '+').map(({ text }) => text)
  const fits = (at: number) => old.every((text, index) => file[at + index] === text)
  if (old.length === 0) {
    if (hunk.linesBefore !== undefined && hunk.linesBefore <= file.length) return hunk.linesBefore
    throw new Error(`补丁第 ${number} 段没有上下文，无法确定位置（文件共 ${file.length} 行），未做任何修改`)
  }
  if (hunk.linesBefore !== undefined && fits(hunk.linesBefore)) return hunk.linesBefore
  const places = [...file.keys()].filter(fits)
  if (places.length === 1) return places[0]!
  throw new Error(
    places.length === 0
      ? `补丁第 ${number} 段与文件内容不符，未做任何修改：请先 file-read 最新内容，再重新生成补丁`
      : `补丁第 ${number} 段在文件中有 ${places.length} 处匹配，未做任何修改：请增加上下文行或改正行号`,
  )
}

function parsePatch(patch: string): Hunk[] {
  const fenced = /^\s*```\w*\r?\n([^]*\n)```\s*$/.exec(patch)?.[1]
  const lines = splitLines(withLineEnds(fenced ?? patch, '\n')).map((line) => line.replace(/\n$/, ''))
  const hunks: Hunk[] = []
  let open: Hunk | undefined
  let files = 0
  for (const [index, line] of lines.entries()) {
    if (open && (AFTER_HUNK.test(line) || beginsFile(lines, index, open))) open = undefined
    if (line.startsWith('@@')) hunks.push((open = parseHeader(line)))
    else if (open) addLine(open, line, index + 1)
    else if (WHOLE_FILE.test(line))
      throw new Error('apply-patch 只修改已有文件：新建文件请用 file-write，删除文件请用 file-delete')
    else if (FILE.test(line) && ++files > 1)
      throw new Error('补丁涉及多个文件：apply-patch 每次只修改 filePath 一个文件')
  }
  for (const [index, hunk] of hunks.entries()) {
    dropTrailingEmptyLines(hunk)
    if (isCutOff(hunk))
      throw new Error(
        `补丁第 ${index + 1} 段不完整：最后是删除行，而 @@ 行说明后面还有内容，未做任何修改。请补上新的内容和后面的上下文行`,
      )
  }
  if (!hunks.some((hunk) => hunk.lines.some(({ kind }) => kind !== ' ')))
    throw new Error('补丁中没有任何修改：请提供带 @@ 段的 unified diff')
  return hunks
}

function parseHeader(line: string): Hunk {
  const header = HEADER.exec(line)
  if (!header) return { lines: [] }
  const oldCount = Number(header[2] ?? 1)
  const newCount = Number(header[3] ?? 1)
  // If a hunk has no old lines, its header contains the line after which the new ones are inserted.
  return { linesBefore: Number(header[1]) - (oldCount > 0 ? 1 : 0), oldCount, newCount, lines: [] }
}

/**
 * Whether the next file of the patch begins here. A deleted line can also start with "-- ", so a hunk only ends once
 * it has all its old lines.
 */
function beginsFile(lines: readonly string[], index: number, hunk: Hunk): boolean {
  return (
    lines[index]!.startsWith('--- ') &&
    lines[index + 1]?.startsWith('+++ ') === true &&
    lines[index + 2]?.startsWith('@@') === true &&
    (hunk.oldCount === undefined || oldLines(hunk) >= hunk.oldCount)
  )
}

function addLine(hunk: Hunk, line: string, number: number): void {
  const kind = line[0]
  if (kind === undefined) hunk.lines.push({ kind: ' ', text: '', isEmptyLine: true })
  else if (kind === ' ' || kind === '-' || kind === '+') hunk.lines.push({ kind, text: line.slice(1) })
  else if (kind === '\\') {
    const last = hunk.lines.at(-1)?.kind
    if (last !== '+') hunk.oldLacksFinalNewline = true
    if (last !== '-') hunk.newLacksFinalNewline = true
  } else throw new Error(`补丁第 ${number} 行无效：段内每行须以空格、+ 或 - 开头，未做任何修改`)
}

/** Removes empty lines at the end of a hunk unless the header counts them. */
function dropTrailingEmptyLines(hunk: Hunk): void {
  while (hunk.lines.at(-1)?.isEmptyLine && oldLines(hunk) !== hunk.oldCount) hunk.lines.pop()
}

/**
 * Whether the end of a hunk is missing. Wrong counts are common and accepted, but an incomplete hunk would delete
 * lines without inserting their replacement.
 */
function isCutOff({ lines, newCount = 0 }: Hunk): boolean {
  return lines.at(-1)?.kind === '-' && lines.filter(({ kind }) => kind !== '-').length < newCount
}

function oldLines(hunk: Hunk): number {
  return hunk.lines.filter(({ kind }) => kind !== '+').length
}
