import { resolve } from 'node:path'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { parseRecord } from '../../../../shared/record'
import { withoutPassedTests } from '../checks/errorExcerpt'
import { sourcesChangedBy } from './changedSources'
import type { ProjectScript } from './projectScripts'

type Records = readonly ToolExecutionRecord[]

interface OwnRun {
  ok: boolean
  output: string
}

/** Returns the agent's last own run of a script, if its result is still valid. */
export function ownRunOf(script: ProjectScript, records: Records): OwnRun | undefined {
  for (const [at, record] of [...records.entries()].reverse()) {
    const run = readRun(record, script)
    if (run) return run.isVerdict && isStillValid(run.ok, records.slice(at + 1)) ? run : undefined
    if (sourcesChangedBy(record).length > 0) return undefined
  }
  return undefined
}

/** Returns the output of the last run of a script before the task's first change. */
export function outputBeforeChanges(script: ProjectScript, records: Records): string {
  const firstChange = records.findIndex((record) => sourcesChangedBy(record).length > 0)
  const before = firstChange < 0 ? records : records.slice(0, firstChange)
  return before.flatMap((record) => readRun(record, script)?.output ?? []).at(-1) ?? ''
}

function callsOf(line: string): string[] {
  return line
    .replace(/\s2>&1(?=\s|$)/g, '')
    .split('&&')
    .map((call) => call.trim())
}

/** Whether the exit code of a command line may belong to another command, as after a pipe or semicolon. */
function hidesExitCode(call: string): boolean {
  return /[|;&\n<>`]|\$\(/.test(call)
}

/**
 * Whether an earlier result is still valid. A success is valid until a source file changes. A failure is valid only
 * until the next command that does more than look, which may have fixed it, for example by installing packages.
 */
export function isStillValid(ok: boolean, later: Records): boolean {
  return later.every(
    (record) =>
      sourcesChangedBy(record).length === 0 &&
      (ok || record.isLook || typeof record.args.command !== 'string'),
  )
}

function readRun(record: ToolExecutionRecord, script: ProjectScript) {
  const { command } = record.args
  if (typeof command !== 'string') return undefined
  const { cwd, exitCode, stdout = '', stderr = '' } = parseRecord(record.result) ?? {}
  if (typeof cwd !== 'string' || typeof exitCode !== 'number') return undefined
  let at = cwd
  let hasRun = false
  const calls = callsOf(command).filter((call) => {
    const [, target] = /^cd\s+["']?([^"';|&]+?)["']?$/.exec(call) ?? []
    if (target) at = resolve(at, target)
    else if (at === script.folder && startsScript(call, script)) hasRun = true
    return !target
  })
  if (!hasRun) return undefined
  const isWhole = !calls.some((call) => hidesExitCode(call) || isPartial(call))
  // If several commands were joined and one failed, it is unknown which.
  const isVerdict = isWhole && exitCode >= 0 && (exitCode === 0 || calls.length === 1)
  const output = withoutPassedTests(`${String(stdout)}\n${String(stderr)}`).trim()
  // A truncated output is useless, because new failures are found by comparing all of them.
  return {
    isVerdict: isVerdict && (exitCode === 0 || !truncationMark.test(output)),
    ok: exitCode === 0,
    output,
  }
}

const truncationMark = /（中间省略 \d+ 个字符）|\[截断\]/
const beforeCall = /^(?:\w+=\S*\s+)*/

function startsScript(line: string, { name, text }: ProjectScript): boolean {
  const call = line.replace(beforeCall, '')
  const [, called] =
    /^(?:npm|pnpm|yarn)\s+(?:-s\s+|--silent\s+)*(?:run(?:-script)?\s+)?([\w:-]+)/.exec(call) ?? []
  if (called === name || (name === 'test' && called === 't')) return true
  return call.replace(launcher, '').replace(outputOption, '') === text.trim()
}

/** Matches launchers before the name of a test runner. */
const launcher = /^(?:npx|(?:poetry|uv|pipenv)\s+run)\s+|^\S*python3?\s+-m\s+(?=pytest)/
/** Matches options that only change how much a runner prints. */
const outputOption = /\s(?:-[vqsx]+|--tb[= ]\w+|--verbose|--quiet|-race|-count=1)(?=\s|$)/g

/** Whether a call has arguments that may select only some tests, such as `npm test price`. */
function isPartial(call: string): boolean {
  const words = call.replace(beforeCall, '').split(/\s+/)
  if (!/^(?:npm|pnpm|yarn)$/.test(words[0]!)) return false
  const rest = words.slice(1).filter((word) => !/^(?:-s|--silent|run|run-script)$/.test(word))
  return rest.length > 1
}
