import { privateTempFolder } from '../../../base/files/privateTempFolder'
import { type CheckResult, inconclusive } from './CheckResult'
import type { CheckRun, RunCheck } from './checkRunner'
import { maxReportLength, errorExcerpt } from './errorExcerpt'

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
  if (result.kind !== 'exited') return inconclusive('Python 语法编译检查', result)
  const output = errorExcerpt(result.output || '(Python 语法编译检查通过)', maxReportLength)
  return { ok: result.exitCode === 0, output }
}
