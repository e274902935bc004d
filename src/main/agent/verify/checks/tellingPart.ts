const fault =
  /\berror\b|\bfail(?:ed|ures?)?\b(?! 0)|\bnot ok\b|Cannot find|Error:|^\s*(?:✖|✕|×|●)|^\s*FAIL\b|Traceback|panic:/im
/** Rulers and gaps are as wide as the terminal. */
const ruler = /([=_*~─━⎯-])\1{7,}|( )\2{40,}/g
/** A stack leads through the runtime's own code only behind the place of a fault. */
const runtimeFrame = /^\s+(?:at )?(?:.*\()?node:[\w/.-]+:\d+:\d+\)?\n/gm
/** What pytest says of a failure, without the code around it. */
const pytestLine = /^(?:_+ .+ _+|E {2,}.*|\S+\.py:\d+: .*|(?:FAILED|ERROR) .*)$/gm

/** So much of what a project's own tool has printed is handed on. */
export const longestReport = 4000

/** The part of a long output that tells what is wrong: from the first fault on. */
export function tellingPart(output: string, length: number): string {
  const text = output.replace(ruler, '$1$1$1$2').replace(runtimeFrame, '')
  if (text.length <= length) return text
  if (/^E {3}/m.test(text)) return (text.match(pytestLine) ?? []).join('\n').slice(0, length)
  const at = text.search(fault)
  const start = at < 0 ? text.length : text.lastIndexOf('\n', at) + 1
  if (start + length <= text.length) return text.slice(start, start + length)
  const end = text.slice(-length)
  return end.slice(end.indexOf('\n') + 1) // from a whole line on
}
