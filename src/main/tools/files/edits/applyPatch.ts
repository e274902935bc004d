import { joinLines, lineEndOf, withLineEnds } from '../../../workspace/files/lines'
import { splitLines } from '../../../../shared/text/splitLines'

interface Hunk {
  /** Lines of the old file before this hunk, as its header says; some headers name none. */
  before?: number
  oldCount?: number
  newCount?: number
  lines: HunkLine[]
  /** What is said of the file's last line end, when the hunk reaches it. */
  oldLacksEnd?: boolean
  newLacksEnd?: boolean
}

interface HunkLine {
  kind: ' ' | '-' | '+'
  text: string
  /** An empty line without its leading blank: context, or just the end of the patch. */
  bare?: boolean
}

const HEADER = /^@@ -(\d+)(?:,(\d+))? \+\d+(?:,(\d+))? @@/
/** Some models write "*** Begin Patch" and "*** Update File: …" around a patch. */
const OUTSIDE = /^(diff |index |Index: |={9,}$|\*\*\* (Begin|End|Update|Add|Delete) )/
const FILE = /^(\+\+\+ |\*\*\* Update File)/
const WHOLE_FILE = /^((---|\+\+\+) \/dev\/null|\*\*\* (Add|Delete) File)/

/** Applies a unified diff of one file: every hunk at the line it names or at the one place that fits, or nothing. */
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
    if (done === lines.length && (hunk.newLacksEnd || hunk.oldLacksEnd)) endsWithLineEnd = !hunk.newLacksEnd
  }
  while (done < lines.length) result.push(lines[done++]!)
  return { text: joinLines(result, lineEnd, endsWithLineEnd), hunks: hunks.length }
}

function placeOf(hunk: Hunk, file: readonly string[], number: number): number {
  const old = hunk.lines.filter(({ kind }) => kind !== '+').map(({ text }) => text)
  const fits = (at: number) => old.every((text, index) => file[at + index] === text)
  if (old.length === 0) {
    if (hunk.before !== undefined && hunk.before <= file.length) return hunk.before
    throw new Error(`补丁第 ${number} 段没有上下文，无法确定位置（文件共 ${file.length} 行），未做任何修改`)
  }
  if (hunk.before !== undefined && fits(hunk.before)) return hunk.before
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
    if (open && (OUTSIDE.test(line) || beginsFile(lines, index, open))) open = undefined
    if (line.startsWith('@@')) hunks.push((open = parseHeader(line)))
    else if (open) addLine(open, line, index + 1)
    else if (WHOLE_FILE.test(line))
      throw new Error('apply-patch 只修改已有文件：新建文件请用 file-write，删除文件请用 file-delete')
    else if (FILE.test(line) && ++files > 1)
      throw new Error('补丁涉及多个文件：apply-patch 每次只修改 filePath 一个文件')
  }
  for (const [index, hunk] of hunks.entries()) {
    dropBareEnd(hunk)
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
  // Without old lines the header names the line after which the new ones come.
  return { before: Number(header[1]) - (oldCount > 0 ? 1 : 0), oldCount, newCount, lines: [] }
}

/** A deleted line may begin with "-- " too: only a hunk that has all its old lines can end here. */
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
  if (kind === undefined) hunk.lines.push({ kind: ' ', text: '', bare: true })
  else if (kind === ' ' || kind === '-' || kind === '+') hunk.lines.push({ kind, text: line.slice(1) })
  else if (kind === '\\') {
    const last = hunk.lines.at(-1)?.kind
    if (last !== '+') hunk.oldLacksEnd = true
    if (last !== '-') hunk.newLacksEnd = true
  } else throw new Error(`补丁第 ${number} 行无效：段内每行须以空格、+ 或 - 开头，未做任何修改`)
}

/** Unless the header counts them, empty lines at the end only end the patch. */
function dropBareEnd(hunk: Hunk): void {
  while (hunk.lines.at(-1)?.bare && oldLines(hunk) !== hunk.oldCount) hunk.lines.pop()
}

/** Models miscount, but half a patch would delete lines and put nothing in their place. */
function isCutOff({ lines, newCount = 0 }: Hunk): boolean {
  return lines.at(-1)?.kind === '-' && lines.filter(({ kind }) => kind !== '-').length < newCount
}

function oldLines(hunk: Hunk): number {
  return hunk.lines.filter(({ kind }) => kind !== '+').length
}
