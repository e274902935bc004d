/** Lines in which compilers and test runners name what is wrong. */
const namesFailure =
  /\bnot ok\b|^\s*(?:✖|✕|×|●|\d+\))\s|^\s*FAIL\s|error|fail|cannot|can't|could not|unexpected|not found|missing|undefined/i
/** Their sums, and what package managers say of any script that fails. */
const isSum =
  /^\s*(?:Found \d+|Tests?:?\s|Test (?:Files|Suites)|(?:ℹ|#) fail|✖ (?:failing tests|\d+ problems?)|npm (?:ERR!|error)|error Command failed|ELIFECYCLE|error during build)|^\s*\d+ (?:errors?|failing)\b/i

/** What is wrong according to an output, without numbers, positions and times: any edit above changes those. */
function failuresIn(output: string): Set<string> {
  const listed = Array.from(output.matchAll(/^((?:FAILED|ERROR) \S+::\S+)/gm), ([, test = '']) => test)
  if (listed.length > 0) return new Set(listed)
  const lines = output.split('\n').filter((line) => namesFailure.test(line) && !isSum.test(line))
  return new Set(
    lines.map((line) =>
      line
        .replace(/^\s*(?:\d+\)|not ok \d+)\s/, '')
        .replace(/\(\d+,\d+\)|:\d+(?::\d+)?(?!\d)/g, '')
        .replace(/\s*\(?\d+(?:\.\d+)?\s?m?s\)?\s*$/, '')
        .trim(),
    ),
  )
}

/** Whether all that is wrong now was so before. */
export function wasKnown(output: string, earlier: string): boolean {
  return failuresIn(output).size > 0 && newFailures(output, earlier).length === 0
}

/** What is wrong now and was not before. */
export function newFailures(output: string, earlier: string): string[] {
  const known = failuresIn(earlier)
  return [...failuresIn(output)].filter((failure) => !known.has(failure))
}
