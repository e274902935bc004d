/** Matches lines in which compilers and test runners report an error. */
const failureLine =
  /\bnot ok\b|^\s*(?:✖|✕|×|●|\d+\))\s|^\s*FAIL\s|error|fail|cannot|can't|could not|unexpected|not found|missing|undefined/i
/** Matches summary lines, and the lines that package managers add to a script. */
const summaryLine =
  /^\s*(?:> |Found \d+|Tests?:?\s|Test (?:Files|Suites)|(?:ℹ|#) fail|✖ (?:failing tests|\d+ problems?)|npm (?:ERR!|error)|FAILED \(|error Command failed|ELIFECYCLE|error during build)|^\s*\d+ (?:errors?|failing)\b/i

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
  /^\s*(?:not ok \d+ |(?:✖|✕|✘|×|●) |\d+\) |(?:FAIL|ERROR): |--- FAIL: |FAIL\s+")|^(?:FAILED|ERROR) \S+::|^test \S+ \.\.\. FAILED/
/** Matches the line after which mocha repeats its numbered failures with their errors. */
const numberedAgain = /^\s*\d+ failing$/

const isNaming = (text: string): boolean => failedTestLine.test(text) && !summaryLine.test(text)

/** Whether the output comes from a test runner that names its failed tests. */
export const namesTests = (output: string): boolean => output.split('\n').some(isNaming)

/** Returns the failures named in an output. */
function failuresIn(output: string): NamedFailure[] {
  const lines = output.split('\n')
  const repeated = lines.findIndex((text) => numberedAgain.test(text))
  const isRepeated = lines.slice(0, Math.max(repeated, 0)).some(isNaming)
  const naming = lines.some(isNaming) ? failedTestLine : failureLine
  return lines.flatMap((text, line) => {
    if (!naming.test(text) || summaryLine.test(text) || (isRepeated && line > repeated)) return []
    const name = text
      .replace(/^\s*(?:\d+\)|not ok \d+(?: -)?|[✖✕✘×●](?: \[fail\]:)?|FAIL(?=\s+"))\s+/, '')
      .replace(/^((?:FAILED|ERROR) \S+::\S+).*/, '$1')
      .replace(/\(\d+,\d+\)|:\d+(?::\d+)?(?!\d)|\b\d+(?:\.\d+)?%/g, '')
      .replace(/\s*(?:\(?\d+(?:\.\d+)?\s?m?s\)?|# time=\S+)\s*$/, '')
      .trim()
    return [{ name: titleAbove(lines, line) + name, line }]
  })
}

/** Returns the title of a test in whose output only its assertions are numbered, as tape prints it. */
function titleAbove(lines: string[], line: number): string {
  if (!/^not ok \d+ (?!- )/.test(lines[line]!)) return ''
  const title = lines.slice(0, line).findLast((text) => text.startsWith('# '))
  return title ? `${title.slice(2)}: ` : ''
}

/** Returns the output from the place where it explains a failure, which runners often print after a list of all names. */
export function explanationOf({ name, line }: NamedFailure, output: string): string {
  const lines = output.split('\n')
  const title = name.split(/ [>›] /).at(-1)!
  const isExplained = (at: number) => lines.slice(at + 1, at + 8).some((text) => explanation.test(text))
  const at = lines.findLastIndex((text, at) => text.includes(title) && isExplained(at))
  return lines.slice(Math.max(at, line)).join('\n')
}

const explanation = /(?:Error|Exception)\b|\b(?:expect(?:ed)?|actual|received|assert\w*|panicked)\b/i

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
