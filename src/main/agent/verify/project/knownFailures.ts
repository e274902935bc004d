/** Matches lines in which compilers and test runners report an error. */
const failureLine =
  /\bnot ok\b|^\s*(?:✖|✕|×|●|\d+\))\s|^\s*FAIL\s|error|fail|cannot|can't|could not|unexpected|not found|missing|undefined/i
/** Matches summary lines, and the lines that package managers add for any failed script. */
const summaryLine =
  /^\s*(?:Found \d+|Tests?:?\s|Test (?:Files|Suites)|(?:ℹ|#) fail|✖ (?:failing tests|\d+ problems?)|npm (?:ERR!|error)|FAILED \(|error Command failed|ELIFECYCLE|error during build)|^\s*\d+ (?:errors?|failing)\b/i

export interface NamedFailure {
  /** The line without numbers, positions and times, because these change with every edit. */
  name: string
  /** The index of its line in the output. */
  line: number
}

/**
 * Matches lines in which test runners name a failed test. If there are any, other lines with errors are only details.
 */
const failedTestLine =
  /^\s*(?:not ok \d+ - |(?:✖|✕|×|●) |(?:FAIL|ERROR): |--- FAIL: )|^(?:FAILED|ERROR) \S+::|^test \S+ \.\.\. FAILED/

/** Returns the failures named in an output. */
function failuresIn(output: string): NamedFailure[] {
  const lines = output.split('\n')
  const naming = lines.some((text) => failedTestLine.test(text) && !summaryLine.test(text))
    ? failedTestLine
    : failureLine
  return lines.flatMap((text, line) => {
    if (!naming.test(text) || summaryLine.test(text)) return []
    const name = text
      .replace(/^\s*(?:\d+\)|not ok \d+(?: -)?)\s/, '')
      .replace(/^((?:FAILED|ERROR) \S+::\S+).*/, '$1')
      .replace(/\(\d+,\d+\)|:\d+(?::\d+)?(?!\d)/g, '')
      .replace(/\s*\(?\d+(?:\.\d+)?\s?m?s\)?\s*$/, '')
      .trim()
    return [{ name, line }]
  })
}

/** Whether all failures in `output` are also in `earlier`. */
export function hasOnlyKnownFailures(output: string, earlier: string): boolean {
  if (earlier !== '' && earlier.trim() === output.trim()) return true
  return failuresIn(output).length > 0 && newFailures(output, earlier).length === 0
}

/** Returns the failures in `output` that are not in `earlier`, or occur there less often. */
export function newFailures(output: string, earlier: string): NamedFailure[] {
  const known = new Map<string, number>()
  for (const { name } of failuresIn(earlier)) known.set(name, (known.get(name) ?? 0) + 1)
  return failuresIn(output).filter(({ name }) => {
    const left = known.get(name) ?? 0
    known.set(name, left - 1)
    return left <= 0
  })
}
