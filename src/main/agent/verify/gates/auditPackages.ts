/*
 * Runs npm's audit on a folder and turns the JSON it prints into one sentence. auditPackages first
 * sorts out folders without a manifest, without a lockfile manager or with a manager other than
 * npm. readAudit then judges the printed text alone, so the exit code of the command plays no
 * part.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, parseRecord } from '../../../../shared/record'
import type { RunCheck } from '../checks/checkRunner'
import { lockedBy } from '../../../tools/commands/packageManager'

const unreadable = '⚠️ 提示：安全审计命令执行异常，可手动运行 npm audit 检查（不阻断）'

/** Asks the registry for known holes in the project's packages: a hint, whatever it says. */
export async function auditPackages(folder: string, run: RunCheck, signal?: AbortSignal): Promise<string> {
  if (!existsSync(join(folder, 'package.json'))) return '非 Node 项目，跳过安全审计'
  const manager = lockedBy(folder)
  if (!manager) return '无 lockfile，跳过安全审计'
  if (manager !== 'npm') return `项目使用 ${manager}，跳过安全审计`
  const args = ['audit', '--json', '--audit-level=high']
  const { stdout } = await run({ program: 'npm', args }, { folder, signal, timeoutMs: 90_000 })
  return readAudit(stdout)
}

function readAudit(stdout: string): string {
  // Whatever is printed ahead of the first brace would break the parsing, so it is cut off.
  const at = stdout.indexOf('{')
  if (at < 0) return '安全审计无 JSON 输出（可能已无漏洞）'
  const report = parseRecord(stdout.slice(at))
  const metadata = isRecord(report?.metadata) ? report.metadata : undefined
  if (report?.error || !isRecord(metadata?.vulnerabilities)) return unreadable
  const { critical, high, total } = metadata.vulnerabilities
  // A missing or unreadable count becomes 0, so critical 2 without a high count still gives 2.
  const severe = (Number(critical) || 0) + (Number(high) || 0)
  const all = Number(total) || 0
  return severe > 0
    ? `⚠️ 提示：安全审计发现 ${severe} 个 high/critical 级漏洞（共 ${all} 个），建议运行 npm audit fix，但不阻断任务。`
    : `安全审计通过（共 ${all} 个已知漏洞，无 high/critical 级）`
}
