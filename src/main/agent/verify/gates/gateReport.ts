import { failedGate } from '../../work/evidence'
import type { Gates } from './GateRun'

const labels = { deps: '依赖', build: '构建', test: '测试', lint: '代码检查' }

/** The checks that found something, for the model. */
export function gateReport(gates: Gates): string {
  const found = Object.entries(labels).flatMap(([key, label]) =>
    gates[key]?.ok === false ? [`【${label}】${gates[key].detail}`] : [],
  )
  return found.length > 0 ? [briefFailure(gates), ...found].join('\n\n') : ''
}

/** The line that tells a user what is wrong; the model gets the whole report. */
export function briefFailure(gates: Gates): string {
  const failed = failedGate(gates)
  if (!failed) return ''
  const { isMinor, note, detail } = gates[failed]!
  return (isMinor && note) || `${labels[failed]}没有通过：${faultLine(detail)}`
}

/** The line of an output that names the fault. */
export function faultLine(output: string): string {
  const lines = output.split('\n').filter((line) => !isNoise.test(line))
  return (lines.find((line) => namesFault.test(line)) ?? lines.at(-1) ?? '').trim().slice(0, 200)
}

/** What package managers and stack traces add. */
const isNoise = /^\s*(?:$|>|npm |yarn |at |❌|=+ |_+ )|ELIFECYCLE/
const namesFault = /^E {2,}|\berror\b|\bfail|\bnot ok\b|Cannot find|^\s*(?:✖|✕|×)/i
