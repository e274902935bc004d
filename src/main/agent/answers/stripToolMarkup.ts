const bars = String.raw`[|｜]{2}\s*DSML\s*[|｜]{2}\s*`
const words = 'tool_calls?|function_calls?|calls|invoke|parameter'
const toolTag = new RegExp(`(?:<\\s*(/?)\\s*(?:${bars})?|${bars})(?:${words})\\b[^<>]{0,2000}>`, 'gi')

/** The text without tool calls in markup: whole elements, and of one left open at least its tags. */
export function stripToolMarkup(text: string): string {
  let rest = ''
  let position = 0
  let depth = 0
  let inside: string[] = []
  for (const tag of text.matchAll(toolTag)) {
    const before = text.slice(position, tag.index)
    position = tag.index + tag[0].length
    if (depth === 0) rest += before
    else inside.push(before)
    if (tag[1] === '/') depth = Math.max(0, depth - 1)
    else if (!tag[0].endsWith('/>')) depth += 1
    if (depth === 0) inside = []
  }
  return rest + inside.join('') + text.slice(position)
}
