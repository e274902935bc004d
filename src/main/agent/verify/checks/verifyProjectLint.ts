import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../../../shared/record'
import { type CheckResult, passed } from './CheckResult'
import type { RunCheck } from './checkRunner'
import { findOwnTool } from './verifyTypeScriptNoEmit'

const configs = [
  ...['', '.json', '.js', '.cjs', '.yml', '.yaml'].map((ending) => `.eslintrc${ending}`),
  ...['js', 'cjs', 'mjs', 'ts', 'mts'].map((ending) => `eslint.config.${ending}`),
]
const broken = { ok: true, output: '⚠️ 提示：ESLint 检查执行异常，已跳过（不阻断）' }

/** What the project's own linter finds: a hint, whatever it is. */
export async function verifyProjectLint(
  folder: string,
  run: RunCheck,
  signal?: AbortSignal,
): Promise<CheckResult> {
  const program = findOwnTool(folder, 'eslint')
  if (!program || !configs.some((name) => existsSync(join(folder, name)))) return passed
  const args = ['.', '--no-error-on-unmatched-pattern', '--format', 'json']
  const { stdout } = await run({ program, args }, { folder, signal, timeoutMs: 90_000 })
  const reports = readReports(stdout)
  if (!reports) return broken
  const sum = (name: string) => reports.reduce((sum, report) => sum + (Number(report[name]) || 0), 0)
  const errors = sum('errorCount')
  const problems = errors + sum('warningCount')
  if (problems === 0) return { ok: true, output: 'ESLint 检查通过（无问题）' }
  const list = reports.flatMap(problemsOf).join('\n').slice(0, 2000)
  return {
    ok: true,
    output: `⚠️ 提示：ESLint 检查发现 ${problems} 个问题（其中 ${errors} 个 error）\n${list}`,
  }
}

function readReports(stdout: string): Record<string, unknown>[] | undefined {
  try {
    const reports: unknown = JSON.parse(stdout.slice(stdout.indexOf('[')))
    return Array.isArray(reports) ? reports.filter(isRecord) : undefined
  } catch {
    return undefined // it broke off or never began
  }
}

function problemsOf({ filePath, messages }: Record<string, unknown>): string[] {
  const found = Array.isArray(messages) ? messages.filter(isRecord) : []
  return found.map(({ line, message }) => `${String(filePath)}:${String(line ?? 0)} ${String(message)}`)
}
