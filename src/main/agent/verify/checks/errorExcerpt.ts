const errorLine =
  /\berror\b|[a-z]Error\b|\bfail(?:ed|ures?)?\b(?! 0)|\bnot ok\b|Cannot find|Error:|^\s*(?:✖|✕|✘|×|●)|^\s*FAIL\b|Traceback|panic:/im
/** Matches separator lines and long runs of spaces, which waste space. */
const separatorRun = /([=_*~─━⎯-])\1{7,}|( )\2{40,}/g
/** Matches stack frames inside Node itself, which don't help to find the error. */
const runtimeFrame = /^\s+(?:at )?(?:.*\()?node:[\w/.-]+:\d+:\d+\)?\n/gm
/** Matches the lines in which pytest reports a failure, without the surrounding code. */
const pytestLine = /^(?:_+ .+ _+|E {2,}.*|\S+\.py:\d+: .*|(?:FAILED|ERROR) .*)$/gm

/** The maximum length of a tool's output in a report. */
export const maxReportLength = 4000

/** Shortens a long output to the part that begins with the first error. */
export function errorExcerpt(output: string, length: number): string {
  const text = output.replace(separatorRun, '$1$1$1$2').replace(runtimeFrame, '')
  if (text.length <= length) return text
  if (/^E {3}/m.test(text)) return (text.match(pytestLine) ?? []).join('\n').slice(0, length)
  const at = text.search(errorLine)
  const start = at < 0 ? text.length : text.lastIndexOf('\n', at) + 1
  if (start + length <= text.length) return text.slice(start, start + length)
  const end = text.slice(-length)
  return end.slice(end.indexOf('\n') + 1) // drop the first, incomplete line
}

/**
 * Removes the lines about passed tests, whose titles often contain words such as "error". In TAP, a test's details follow
 * below its line.
 */
export function withoutPassedTests(output: string): string {
  return output
    .replace(/^( *)ok \d+\b.*\n(?:\1 +---\n(?:.*\n)*?\1 +\.\.\.(?:\n|$))?/gm, '')
    .replace(/^\s*(?:[✔✓√] |# Subtest: |PASS\b|--- PASS: |test \S+ \.\.\. ok$|\S+::\S+ PASSED).*\n/gm, '')
}
