import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isFolder } from '../../../base/files/fileEntry'
import { parseRecord } from '../../../../shared/record'
import { readTextOf } from '../../../tools/commands/projectFiles'
import { type CheckResult, passed, inconclusive, unchecked } from './CheckResult'
import type { CheckRun, RunCheck } from './checkRunner'
import { detectGenericBuild, runGenericBuild } from './detectGenericBuild'
import { buildScriptOf, runScript } from '../project/projectScripts'
import { maxReportLength, errorExcerpt } from './errorExcerpt'
import { verifyPythonSyntax } from './verifyPythonSyntax'
import { verifyTypeScriptNoEmit } from './verifyTypeScriptNoEmit'

interface BuildCheck {
  folder: string
  /** The project's own folder, of which `folder` is a copy. */
  original: string
  workspace: string
  /** The files that the task has changed. Only these Python files are compiled. */
  changed?: string[]
  signal?: AbortSignal
}

/** Builds a project with its own tools. */
export async function verifyProjectBuild(check: BuildCheck, run: RunCheck): Promise<CheckResult> {
  const { folder, workspace, changed = [], signal } = check
  if (!isFolder(folder)) return passed
  const files = changed.filter((path) => path.endsWith('.py') && existsSync(path))
  const syntax = files.length > 0 ? await verifyPythonSyntax({ folder, files, signal }, run) : passed
  if (!syntax.ok) return syntax
  if (existsSync(join(folder, 'package.json'))) return buildPackage(check, run)
  const build = detectGenericBuild(folder, workspace)
  return build ? runGenericBuild(build, run, signal) : syntax
}

async function buildPackage(check: BuildCheck, run: RunCheck): Promise<CheckResult> {
  const { folder, signal, changed = [] } = check
  const manifest = join(folder, 'package.json')
  if (changed.includes(manifest) && !parseRecord(readTextOf(manifest)))
    return { ok: false, output: `${manifest} 不是有效的 JSON，npm 无法读取。` }
  const script = buildScriptOf(folder)
  // Skip the separate type check if the build script already includes one.
  const checksTypes = script !== undefined && /\b(?:vue-)?tsc\b/.test(script.text)
  const types = checksTypes ? passed : await verifyTypeScriptNoEmit(check, run)
  if (!script || !types.ok) return types
  return judgeBuild(await runScript(script, { run, signal, timeoutMs: 180_000 }), () =>
    existsSync(join(folder, 'tsconfig.json')) ? verifyTypeScriptNoEmit(check, run) : undefined,
  )
}

async function judgeBuild(
  result: CheckRun,
  checkTypes: () => Promise<CheckResult> | undefined,
): Promise<CheckResult> {
  const { kind, exitCode } = result
  const output = errorExcerpt(result.output, maxReportLength)
  if (kind === 'timeout') return judgeEndless(output, await checkTypes())
  if (kind === 'stopped' || kind === 'refused' || kind === 'missing' || kind === 'endless')
    return inconclusive('构建', result)
  if (exitCode === 0) return { ok: true, output }
  const code = kind === 'exited' ? exitCode : 'null'
  return { ok: false, output: `❌ 构建失败（exit code ${code}）：\n${output}`, whole: result.output }
}

/** Judges a build that timed out by its type check, if there is one. */
function judgeEndless(output: string, types: CheckResult | undefined): CheckResult {
  if (types && !types.ok) {
    const text = `❌ 构建命令 180s 超时被终止，且 tsc --noEmit 类型检查也未通过：\n${types.output}`
    return { ok: false, output: text.slice(0, maxReportLength) }
  }
  const verdict = types
    ? '已降级用 tsc --noEmit 验证：类型检查通过。'
    : '项目没有 tsconfig.json，没有其他检查可以代替。'
  const text = `⚠️ 构建命令 180s 超时被终止，${verdict}
若项目需要构建产物，请改用一次性编译命令（如 vite build、tsc、electron-builder --dir）完成验证。
${output}`
  return unchecked('构建 180 秒内没有结束，没有验证', text.slice(0, maxReportLength))
}
