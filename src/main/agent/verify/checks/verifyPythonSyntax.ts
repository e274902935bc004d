import { privateTempFolder } from '../../../base/files/privateTempFolder'
import { type CheckResult, withoutVerdict } from './CheckResult'
import type { CheckRun, RunCheck } from './checkRunner'
import { longestReport, tellingPart } from './tellingPart'

interface PythonFiles {
  folder: string
  files: string[]
  signal?: AbortSignal
}

/** Compiles Python files to find syntax errors. The compiled files go to a temporary folder. */
export async function verifyPythonSyntax(
  { folder, files, signal }: PythonFiles,
  run: RunCheck,
): Promise<CheckResult> {
  const args = ['-m', 'compileall', '-q', ...files]
  const env = { PYTHONPYCACHEPREFIX: privateTempFolder('pycache') }
  const options = { folder, env, signal, timeoutMs: 120_000 }
  let result: CheckRun = await run({ program: 'python3', args }, options)
  if (result.kind === 'missing') result = await run({ program: 'python', args }, options)
  if (result.kind !== 'exited') return withoutVerdict('Python 语法编译检查', result)
  const output = tellingPart(result.output || '(Python 语法编译检查通过)', longestReport)
  return { ok: result.exitCode === 0, output }
}
