import type { Gates } from './GateRun'

const labels = { deps: '依赖', build: '构建', types: '类型检查', test: '测试', lint: '代码检查' }
type Label = keyof typeof labels

const failedGates = (gates: Gates): Label[] =>
  (Object.keys(labels) as Label[]).filter((key) => gates[key]?.ok === false)

/** Lists the failed checks for the model. */
export function gateReport(gates: Gates): string {
  return failedGates(gates)
    .map((key) => `【${labels[key]}】${gates[key]!.detail}`)
    .join('\n\n')
}

/** Whether at least one check has run and passed. */
export const hasPassed = (gates: Gates): boolean =>
  Object.values(gates).some(({ ok, calls, isMinor, isUnchecked }) => ok && calls && !isMinor && !isUnchecked)

/** Describes the first failure that blocks the task in one line for the user; empty if there is none. */
export function briefFailure(gates: Gates): string {
  const failed = failedGates(gates).find((key) => !gates[key]!.isMinor)
  return failed ? `${labels[failed]}没有通过：${errorLineOf(gates[failed]!.detail)}` : ''
}

/** Returns the line of an output that names the error. */
export function errorLineOf(output: string): string {
  const lines = output
    .replace(markedCode, '')
    .split('\n')
    .filter((line) => !noiseLine.test(line))
  const line = lines.find((line) => errorLine.test(line)) ?? lines.at(-1) ?? ''
  return line
    .trim()
    .replace(/^(?:not ok \d+ - |E {2,}|✖ )/, '')
    .slice(0, 200)
}

/** Matches a line of source code with markers (^^^) below the error. */
const markedCode = /^.*\n[ \t]*[\^~]+[ \t]*$/gm
/** Matches lines that package managers and stack traces add, and summaries that count no errors. */
const noiseLine = /^\s*(?:$|>|npm |yarn |at |❌|=+ |_+ )|ELIFECYCLE|\b0 errors\b/
const errorLine = /^E {2,}|\b\w*error\b|\bfail|\bnot ok\b|Cannot find|^\s*(?:✖|✕|×)/i
