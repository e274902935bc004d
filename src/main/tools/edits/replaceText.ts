import { lineEndOf, withLineEnds } from '../../workspace/files/lines'
import { looseMatch } from './looseMatch'
import { nearestLines } from './nearestLines'

/**
 * Replaces a fragment that occurs exactly once, or all occurrences with `all`. If there is none, looks for a place
 * that matches except for whitespace and quotes. Line endings are ignored in the comparison and kept in the result.
 */
export function replaceText(
  text: string,
  fragment: string,
  replacement: string,
  all: boolean,
): { text: string; replaced: number; note?: string } {
  const wanted = withLineEnds(fragment, '\n')
  if (wanted === '') throw new Error('oldString 不能为空：请提供要替换的原文')
  if (wanted === withLineEnds(replacement, '\n'))
    throw new Error('oldString 与 newString 相同，没有需要修改的内容')
  const plain = withLineEnds(text, '\n')
  // Without `all`, overlapping occurrences are counted separately, because it is unclear which one is meant.
  const places = placesOf(wanted, plain, all ? wanted.length : 1)
  if (places.length === 0) return replaceLoosely(text, plain, wanted, withLineEnds(replacement, '\n'))
  if (places.length > 1 && !all)
    throw new Error(`oldString 出现 ${places.length} 处，不唯一：请加长片段，或设 replaceAll`)
  const changes = places.map((start) => ({ start, end: start + wanted.length, replacement }))
  return { text: applyChanges(text, changes), replaced: places.length }
}

function replaceLoosely(text: string, plain: string, wanted: string, replacement: string) {
  const match = looseMatch(plain, wanted, replacement)
  if (!match || match.replacement === plain.slice(match.start, match.end))
    throw new Error(
      [
        '未找到 oldString：请先 file-read 最新内容，再逐字复制要替换的片段',
        alreadyReplacedHint(plain, replacement),
        nearestLines(plain, wanted),
      ]
        .filter(Boolean)
        .join('\n'),
    )
  const line = plain.slice(0, match.start).split('\n').length
  const note = `oldString 与原文的空白、缩进或引号不完全相同，已改在第 ${line} 行起的唯一相符处`
  return { text: applyChanges(text, [match]), replaced: 1, note }
}

/** Shorter texts, such as a bracket, occur almost everywhere. */
const minHintLength = 3

function alreadyReplacedHint(text: string, replacement: string): string | undefined {
  const at = replacement.trim().length < minHintLength ? -1 : text.indexOf(replacement)
  if (at < 0) return undefined
  return `newString 已经在第 ${text.slice(0, at).split('\n').length} 行：如果这就是要的结果，不需要再改`
}

interface Change {
  /** Positions in the text with "\n" line endings, in ascending order. */
  start: number
  end: number
  replacement: string
}

function applyChanges(text: string, changes: Change[]): string {
  const original = originalPlaces(text)
  const lineEnd = lineEndOf(text)
  let result = ''
  let done = 0
  for (const { start, end, replacement } of changes) {
    result += text.slice(done, original(start)) + withLineEnds(replacement, lineEnd)
    done = original(end)
  }
  return result + text.slice(done)
}

function placesOf(fragment: string, text: string, step: number): number[] {
  const places: number[] = []
  for (let at = text.indexOf(fragment); at >= 0; at = text.indexOf(fragment, at + step)) places.push(at)
  return places
}

/**
 * Returns a function that converts positions in the text with "\n" line endings to positions in the original text. It
 * has to be called with ascending positions.
 */
function originalPlaces(text: string): (place: number) => number {
  let at = 0
  let dropped = 0
  return (place) => {
    for (
      let next = text.indexOf('\r\n', at);
      next >= 0 && next - dropped < place;
      next = text.indexOf('\r\n', at)
    ) {
      dropped++
      at = next + 2
    }
    return place + dropped
  }
}
