/*
 * Runs a project's jest tests with coverage and turns the share of covered lines into a sentence.
 * measureCoverage has jest write its summary to a temporary folder, and readCoverage picks the
 * total out of that file. Missing or odd data leads to a message that the check is skipped.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, parseRecord } from '../../../../shared/record'
import { privateTempFolder } from '../../../base/files/privateTempFolder'
import type { RunCheck } from '../checks/checkRunner'
import { runScript, testScriptOf } from '../project/projectScripts'

/** Per cent of lines. */
const COVERAGE_THRESHOLD = 60

/** How much of the code jest's tests reach. Runs them once more, so only who asks for it waits for it. */
export async function measureCoverage(folder: string, run: RunCheck, signal?: AbortSignal): Promise<string> {
  if (!existsSync(join(folder, 'package.json'))) return '非 Node 项目，跳过覆盖率检查'
  const script = testScriptOf(folder)
  if (!script) return '无测试脚本，跳过覆盖率检查'
  if (!script.text.includes('jest')) return '测试 runner 非 jest，覆盖率检查跳过'
  // A folder of its own for each run keeps parallel runs apart and the report out of the project.
  const target = await mkdtemp(join(privateTempFolder('coverage'), 'run-'))
  try {
    const args = [
      '--silent',
      '--coverage',
      '--coverageReporters=json-summary',
      `--coverageDirectory=${target}`,
    ]
    await runScript(script, { run, args, signal, timeoutMs: 120_000 })
    // The outcome of the run isn't looked at: a summary counts even if tests failed, and a missing
    // file is read as empty text.
    return readCoverage(await readFile(join(target, 'coverage-summary.json'), 'utf8').catch(() => ''))
  } finally {
    // The file has been read by now, and the folder goes even if the run throws.
    await rm(target, { recursive: true, force: true })
  }
}

function readCoverage(summary: string): string {
  const total = parseRecord(summary)?.total
  if (!isRecord(total)) return '覆盖率数据解析失败，跳过'
  const percent = isRecord(total.lines) ? total.lines.pct : undefined
  if (typeof percent !== 'number') return '覆盖率数据缺失，跳过'
  // Exactly 60 meets the threshold, while 59.5 gets the hint.
  return percent < COVERAGE_THRESHOLD
    ? `⚠️ 提示：测试覆盖率 ${percent.toFixed(1)}% 低于阈值 ${COVERAGE_THRESHOLD}%，建议补充测试（不阻断）`
    : `测试覆盖率 ${percent.toFixed(1)}% 达到阈值`
}
