import { lineEndOf, withLineEnds } from '../../workspace/files/lines'

/**
 * Replaces a fragment that occurs once, or each time with `all`. Line ends are compared as "\n"; all that is
 * not replaced keeps its own.
 */
export function replaceText(
  text: string,
  fragment: string,
  replacement: string,
  all: boolean,
): { text: string; replaced: number } {
  const wanted = withLineEnds(fragment, '\n')
  if (wanted === '') throw new Error('oldString 不能为空：请提供要替换的原文')
  if (wanted === withLineEnds(replacement, '\n'))
    throw new Error('oldString 与 newString 相同，没有需要修改的内容')
  const plain = withLineEnds(text, '\n')
  // Places that overlap are one to replace, but leave open which one is meant.
  const places = placesOf(wanted, plain, all ? wanted.length : 1)
  if (places.length === 0)
    throw new Error('未找到 oldString：请先 file-read 最新内容，再逐字复制要替换的片段')
  if (places.length > 1 && !all)
    throw new Error(`oldString 出现 ${places.length} 处，不唯一：请加长片段，或设 replaceAll`)
  const original = originalPlaces(text)
  const fresh = withLineEnds(replacement, lineEndOf(text))
  let result = ''
  let done = 0
  for (const place of places) {
    result += text.slice(done, original(place)) + fresh
    done = original(place + wanted.length)
  }
  return { text: result + text.slice(done), replaced: places.length }
}

function placesOf(fragment: string, text: string, step: number): number[] {
  const places: number[] = []
  for (let at = text.indexOf(fragment); at >= 0; at = text.indexOf(fragment, at + step)) places.push(at)
  return places
}

/** Where a place of the text with plain line ends lies in the text itself. Places must come in order. */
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
