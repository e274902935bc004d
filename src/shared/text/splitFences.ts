/** A stretch of a text: what stands between fences, or a block of code with its fences. */
export type TextPart =
  | { kind: 'text'; text: string }
  | { kind: 'code'; text: string; language: string; code: string; isOpen: boolean }

const opening = /^([ \t>]*(?:(?:[-*+]|\d+[.)])[ \t]+)*)(`{3,}(?=[^`\n]*$)|~{3,})[ \t]*([^\s`]*).*\n?/gm

/**
 * Tells code from the rest, line by line: a fence closes only the one that opened before it. Code whose end hasn't come
 * yet goes to the end of the text. The parts' texts make up the whole.
 */
export function splitFences(text: string): TextPart[] {
  const parts: TextPart[] = []
  let end = 0
  opening.lastIndex = 0
  for (let open = opening.exec(text); open; open = opening.exec(text)) {
    const [head, lead = '', fence = '', language = ''] = open
    if (open.index > end) parts.push({ kind: 'text', text: text.slice(end, open.index) })
    const closing = new RegExp(`^[ \\t>]*${fence[0]}{${fence.length},}[ \\t]*(?:\\n|$(?![^]))`, 'gm')
    closing.lastIndex = open.index + head.length
    const close = closing.exec(text)
    end = close ? closing.lastIndex : text.length
    const inner = text.slice(open.index + head.length, close?.index ?? end)
    parts.push({
      kind: 'code',
      text: text.slice(open.index, end),
      language,
      code: withoutLead(close ? inner.replace(/\n$/, '') : inner, lead),
      isOpen: !close,
    })
    opening.lastIndex = end
    if (end === text.length) break
  }
  if (end < text.length) parts.push({ kind: 'text', text: text.slice(end) })
  return parts
}

/** Code in a list or a quote stands as far in as its fence. */
function withoutLead(code: string, lead: string): string {
  if (!lead) return code
  return code.replace(new RegExp(`^[ \\t${lead.includes('>') ? '>' : ''}]{1,${lead.length}}`, 'gm'), '')
}
