// Patterns for tool calls in the markup that model families are trained on, which some servers don't read:
// - `<invoke name="x"><parameter name="a">1</parameter></invoke>`, or `<function=x>` with `<parameter=a>`. A tag may have
//   a prefix before its name, and some models write bars in place of the opening bracket.
// - `<tool_call>x<arg_key>a</arg_key><arg_value>1</arg_value></tool_call>`
// - JSON after special tokens: `<|tool_call_begin|>functions.x:0<|tool_call_argument_begin|>{"a": 1}<|tool_call_end|>`, or
//   `<|channel|>commentary to=functions.x <|constrain|>json<|message|>{"a": 1}<|call|>`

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
const token = (name: string) => String.raw`<[|｜]${name}[|｜]>`
const wrapper = `(?:(?:${openTag}|${closeTag})${wrapperEnd}|${token('[^<>|｜]{1,40}')}(?:assistant)?)`
const toolName = String.raw`([\w.:/-]+?)(?::\d+)?`
/** Matches what precedes the JSON of a call, and captures the tool's name in one of two groups. */
export const tokensBeforeJson = [
  String.raw`${token('tool[_▁]call[_▁]begin')}\s*${toolName}\s*${token('tool[_▁](?:call[_▁]argument[_▁]begin|sep)')}`,
  String.raw`${token('(?:start|channel)')}[\w\s]{0,40}(?:${token('channel')}\w+\s*)?\bto=${toolName}(?=[\s<])(?:[\s\w]|${token('(?:channel|constrain)')}){0,60}${token('message')}`,
].join('|')

/** Matches the beginning of a call whose arguments are pairs of tags, and captures the tool's name. */
export const callOfPairs = String.raw`<tool_call>\s*([\w.:/-]+)\s*(?=<arg_key>|</tool_call>)`

const wrappersBefore = new RegExp(String.raw`(?:${wrapper}\s*)+$`, 'i')

/** Matches text that consists only of whitespace and wrapper tags, as between two calls. */
export const onlyWrappers = new RegExp(String.raw`^(?:\s|${wrapper})*$`, 'i')

/** Returns the index of the wrapper tags before the calls that begin at `start`, or `start` if there are none. */
export const startOfWrappers = (text: string, start: number): number =>
  wrappersBefore.exec(text.slice(0, start))?.index ?? start
