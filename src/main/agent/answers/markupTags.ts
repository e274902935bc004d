// `<invoke name="x"><parameter name="a">1</parameter></invoke>`, or the same as `<function=x>` and `<parameter=a>`;
// also with a prefix before the name, and with bars, which may stand in place of the bracket.

const bars = String.raw`[|｜]{1,2}\s*DSML\s*[|｜]{1,2}\s*`

/** How a tag begins, as patterns. */
export const openTag = String.raw`(?:<\s*(?:${bars}|[\w-]+:)?|${bars})`
export const closeTag = String.raw`</\s*(?:${bars}|[\w-]+:)?`

/** A value may hold such tags itself: only one with a further tag behind it ends it. */
export const parameterEnd = String.raw`${closeTag}parameter\s*>(?=\s*(?:${openTag}parameter\b|${closeTag}(?:invoke|function)\b))`

const wrapper = String.raw`(?:${openTag}|${closeTag})(?:tool_calls?|function_calls?|calls)\s*>`
const wrappersBefore = new RegExp(String.raw`(?:${wrapper}\s*)+$`, 'i')

/** Matches what may stand between the calls of an answer. */
export const onlyWrappers = new RegExp(String.raw`^(?:\s|${wrapper})*$`, 'i')

/** Where the tags around calls begin, for calls that begin at `start`. */
export const withWrappers = (text: string, start: number): number =>
  wrappersBefore.exec(text.slice(0, start))?.index ?? start
