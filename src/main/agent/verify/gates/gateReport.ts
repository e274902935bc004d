import type { Gates } from './GateRun'

const labels = { deps: '依赖', build: '构建', test: '测试', lint: '代码检查' }
type Label = keyof typeof labels

const failedGates = (gates: Gates): Label[] =>
  (Object.keys(labels) as Label[]).filter((key) => gates[key]?.ok === false)

/** The checks that found something, for the model. */
export function gateReport(gates: Gates): string {
  return failedGates(gates)
    .map((key) => `【${labels[key]}】${gates[key]!.detail}`)
    .join('\n\n')
}

/** The line that tells a user what the task has broken; empty when it is nothing. */
export function briefFailure(gates: Gates): string {
  const failed = failedGates(gates).find((key) => !gates[key]!.isMinor)
  return failed ? `${labels[failed]}没有通过：${faultLine(gates[failed]!.detail)}` : ''
}

/** The line of an output that names the fault. */
export function faultLine(output: string): string {
  const lines = output
    .replace(markedCode, '')
    .split('\n')
    .filter((line) => !isNoise.test(line))
  const line = lines.find((line) => namesFault.test(line)) ?? lines.at(-1) ?? ''
  return line
    .trim()
    .replace(/^(?:not ok \d+ - |E {2,})/, '')
    .slice(0, 200)
}

/** A line of the program, with marks below the place of the fault. */
const markedCode = /^.*\n[ \t]*[\^~]+[ \t]*$/gm
/** What package managers and stack traces add. */
const isNoise = /^\s*(?:$|>|npm |yarn |at |❌|=+ |_+ )|ELIFECYCLE/
const namesFault = /^E {2,}|\berror\b|\bfail|\bnot ok\b|Cannot find|^\s*(?:✖|✕|×)/i
