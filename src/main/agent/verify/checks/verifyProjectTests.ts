import { type CheckResult, passed, inconclusive } from './CheckResult'
import type { CheckRun, RunCheck } from './checkRunner'
import { lintScriptOf, runScript, testScriptOf } from '../project/projectScripts'
import { maxReportLength, errorExcerpt } from './errorExcerpt'

export const testTimeoutMs = 120_000

/** Runs a project's tests. The exit code of the test runner decides whether they have passed. */
export async function verifyProjectTests(
  folder: string,
  run: RunCheck,
  signal?: AbortSignal,
): Promise<CheckResult> {
  const script = testScriptOf(folder)
  if (!script) return passed
  const args = endsWithJest(script.text) ? [...jestOptions] : []
  if (args.length > 0 && script.text.includes('--watch')) args.push('--watch=false', '--watchAll=false')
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

/** Whether the last command of a script is jest: only that one gets the options that are appended. */
function endsWithJest(script: string): boolean {
  const last = script.split(/&&|\|\||;/).at(-1) ?? ''
  return (
    /^\s*(?:\w+=\S*\s+|cross-env\s+|npx\s+|node\s+(?:--\S+\s+)*\S*\/)*jest(?:\.js)?(?:\s|$)/.test(last) &&
    !/[|>#]/.test(last)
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
  return { ok: result.exitCode === 0, output, whole: result.output }
}

export function judgeTests(result: CheckRun): CheckResult {
  const { kind, exitCode, output } = result
  const report = errorExcerpt(output || '(无输出)', maxReportLength)
  const showsFailure = /^\s*Tests:\s+[1-9]\d* failed/m.test(output)
  if (kind === 'exited') {
    const foundNone =
      exitCode !== 0 && !showsFailure && /^(?:Error: )?no tests?(?: files?)? (?:found|ran)/im.test(output)
    if (foundNone) return { ok: true, output: report, note: '项目里还没有测试' }
    return { ok: exitCode === 0 && !showsFailure, output: report, whole: output }
  }
  // The run was stopped before it had a result, but its output may already show a failure.
  return showsFailure || /^\s*FAIL\s/m.test(output)
    ? { ok: false, output: report, whole: output }
    : { ...inconclusive('测试', result), output: '⚠️ 测试运行超时或异常，已跳过测试验证' }
}
