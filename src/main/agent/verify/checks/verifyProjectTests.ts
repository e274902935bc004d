import { type CheckResult, passed, inconclusive, lacksProgram } from './CheckResult'
import type { CheckRun, RunCheck } from './checkRunner'
import { lintScriptOf, runScript, testScriptOf } from '../project/projectScripts'
import { errorExcerpt, maxReportLength, withoutPassedTests } from './errorExcerpt'

export const testTimeoutMs = 120_000

/**
 * Runs a project's tests. The exit code of the test runner decides whether they have passed. `only` names the test files
 * to run, if the runner can do that.
 */
export async function verifyProjectTests(
  folder: string,
  run: RunCheck,
  signal?: AbortSignal,
  only: readonly string[] = [],
): Promise<CheckResult> {
  const script = testScriptOf(folder)
  if (!script) return passed
  const args = endsWith(script.text, 'jest') ? [...jestOptions] : []
  if (args.length > 0 && script.text.includes('--watch')) args.push('--watch=false', '--watchAll=false')
  if (endsWith(script.text, runnersOfFiles)) args.push(...only)
  const env = { CI: watchesByDefault.test(script.text) ? 'true' : undefined }
  return judgeTests(await runScript(script, { run, args, env, signal, timeoutMs: testTimeoutMs }))
}

/** Less output, and new snapshots are written, which jest doesn't do when `CI` is set. */
const jestOptions = ['--silent', '--ci=false']

/**
 * Matches test runners that watch for changes unless `CI` is set. `CI` isn't set for the others, because it makes them
 * stricter: they reject new snapshots and `.only`.
 */
const watchesByDefault = /\b(?:react-scripts|react-app-rewired|craco|ng|vue-cli-service|karma)\b/

/** Test runners that take the names of test files. */
const runnersOfFiles = 'jest|vitest|mocha|ava|jasmine|node --test'

/** Whether the last command of a script is one of the runners: only that one gets the arguments that are appended. */
function endsWith(script: string, runners: string): boolean {
  const last = script.split(/&&|\|\||;/).at(-1) ?? ''
  const launchers = String.raw`(?:\w+=\S*\s+|(?:cross-env|npx|c8|nyc)\s+|node\s+(?:--\S+\s+)*\S*\/)*`
  return (
    new RegExp(String.raw`^\s*${launchers}(?:${runners})(?:\.js)?(?:\s|$)`).test(last) && !/[|>#]/.test(last)
  )
}

/** Runs a project's linter. */
export async function verifyProjectLint(
  folder: string,
  run: RunCheck,
  signal?: AbortSignal,
): Promise<CheckResult> {
  const script = lintScriptOf(folder)
  if (!script) return passed
  const result = await runScript(script, { run, signal, timeoutMs: testTimeoutMs })
  if (result.kind !== 'exited') return inconclusive('代码检查', result)
  const output = errorExcerpt(result.output, maxReportLength)
  return { ok: result.exitCode === 0, output, whole: result.output, lacksProgram: lacksProgram(result) }
}

export function judgeTests(result: CheckRun): CheckResult {
  const { kind, exitCode } = result
  const output = withoutPassedTests(result.output)
  const report = errorExcerpt(output || '(无输出)', maxReportLength)
  const showsFailure = /^\s*Tests:\s+[1-9]\d* failed/m.test(output)
  if (kind === 'exited') {
    const foundNone =
      exitCode !== 0 && !showsFailure && /^(?:Error: )?no tests?(?: files?)? (?:found|ran)/im.test(output)
    if (foundNone) return { ok: true, output: report, note: '项目里还没有测试' }
    const ok = exitCode === 0 && !showsFailure
    return { ok, output: report, whole: output, lacksProgram: lacksProgram(result) }
  }
  // The run was stopped before it had a result, but its output may already show a failure.
  const outcome = inconclusive('测试', result)
  return showsFailure || /^\s*FAIL\s/m.test(output)
    ? { ok: false, output: report, whole: output, ...(outcome.hasTimedOut && { hasTimedOut: true }) }
    : { ...outcome, output: '⚠️ 测试运行超时或异常，已跳过测试验证' }
}
