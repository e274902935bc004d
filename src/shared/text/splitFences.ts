/** A part of a Markdown text: plain text, or a code block with its fences. */
export type TextPart =
  | { kind: 'text'; text: string }
  | { kind: 'code'; text: string; language: string; code: string; isOpen: boolean }

const opening = /^([ \t>]*(?:(?:[-*+]|\d+[.)])[ \t]+)*)(`{3,}(?=[^`\n]*$)|~{3,})[ \t]*([^\s`]*).*\n?/gm

/**
 * Splits a Markdown text into code blocks and the text between them. An unclosed code block extends to the end. The
 * `text` fields of all parts together are the original text.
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

/** Removes the indentation or quote marks that a code block in a list or quote has. */
function withoutLead(code: string, lead: string): string {
  if (!lead) return code
  return code.replace(new RegExp(`^[ \\t${lead.includes('>') ? '>' : ''}]{1,${lead.length}}`, 'gm'), '')
}
