/**
 * Returns how many characters two texts have in common at
 * their start, and then at their end. Emoji are never split.
 */
export function commonEnds(one: string, other: string): { start: number; end: number } {
  const most = Math.min(one.length, other.length)
  let start = 0
  while (start < most && one.charCodeAt(start) === other.charCodeAt(start)) start++
  if (/[\uD800-\uDBFF]/.test(one.charAt(start - 1))) start--
  const left = most - start
  let end = 0
  while (end < left && one.charCodeAt(one.length - 1 - end) === other.charCodeAt(other.length - 1 - end))
    end++
  if (/[\uDC00-\uDFFF]/.test(one.charAt(one.length - end))) end--
  return { start, end }
}
