const fault =
  /\berror\b|\bfail(?:ed|ures?)?\b(?! 0)|\bnot ok\b|Cannot find|Error:|^\s*(?:✖|✕|×|●)|^\s*FAIL\b|Traceback|panic:/im

/** So much of what a project's own tool has printed is handed on. */
export const longestReport = 4000

/** The part of a long output that tells what is wrong: from the first fault on. */
export function tellingPart(output: string, length: number): string {
  if (output.length <= length) return output
  const at = output.search(fault)
  if (at < 0) return output.slice(-length)
  const start = output.lastIndexOf('\n', at) + 1
  return start + length > output.length ? output.slice(-length) : output.slice(start, start + length)
}
