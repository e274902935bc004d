// Patterns for tool calls in markup: `<invoke name="x"><parameter name="a">1</parameter></invoke>`, or `<function=x>`
// with `<parameter=a>`. A tag may have a prefix before its name, and some models write bars in place of the opening
// bracket.

const bars = String.raw`[|｜]{1,2}\s*DSML\s*[|｜]{1,2}\s*`

/** Matches the beginning of an opening tag. */
export const openTag = String.raw`(?:<\s*(?:${bars}|[\w-]+:)?|${bars})`
export const closeTag = String.raw`</\s*(?:${bars}|[\w-]+:)?`

/**
 * Matches the end of a parameter. A value may itself contain closing tags, so only one that is followed by another tag
 * ends the parameter.
 */
export const parameterEnd = String.raw`${closeTag}parameter\s*>(?=\s*(?:${openTag}parameter\b|${closeTag}(?:invoke|function)\b))`

const wrapperEnd = String.raw`(?:tool_calls?|function_calls?|calls)\s*>`
export const openWrapper = openTag + wrapperEnd
const wrapper = `(?:${openTag}|${closeTag})${wrapperEnd}`
const wrappersBefore = new RegExp(String.raw`(?:${wrapper}\s*)+$`, 'i')

/** Matches text that consists only of whitespace and wrapper tags, as between two calls. */
export const onlyWrappers = new RegExp(String.raw`^(?:\s|${wrapper})*$`, 'i')

/** Returns the index of the wrapper tags before the calls that begin at `start`, or `start` if there are none. */
export const startOfWrappers = (text: string, start: number): number =>
  wrappersBefore.exec(text.slice(0, start))?.index ?? start
