const fault =
  /\berror\b|\bfail(?:ed|ures?)?\b(?! 0)|\bnot ok\b|Cannot find|Error:|^\s*(?:✖|✕|×|●)|^\s*FAIL\b|Traceback|panic:/im
/** Rulers and gaps are as wide as the terminal. */
const ruler = /([=_*~─━⎯-])\1{7,}|( )\2{40,}/g
/** What pytest says of a failure, without the code around it. */
const pytestLine = /^(?:_+ .+ _+|E {2,}.*|\S+\.py:\d+: .*|(?:FAILED|ERROR) .*)$/gm

/** So much of what a project's own tool has printed is handed on. */
export const longestReport = 4000

/** The part of a long output that tells what is wrong: from the first fault on. */
export function tellingPart(output: string, length: number): string {
  const text = output.replace(ruler, '$1$1$1$2')
  if (text.length <= length) return text
  if (/^E {3}/m.test(text)) return (text.match(pytestLine) ?? []).join('\n').slice(0, length)
  const at = text.search(fault)
  if (at < 0) return text.slice(-length)
  const start = text.lastIndexOf('\n', at) + 1
  return start + length > text.length ? text.slice(-length) : text.slice(start, start + length)
}
