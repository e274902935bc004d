import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isFolder } from '../../../base/files/fileEntry'
import { parseRecord } from '../../../../shared/record'
import { readTextOf } from '../../../tools/commands/projectFiles'
import { type CheckResult, passed, inconclusive, lacksProgram, unchecked } from './CheckResult'
import type { CheckRun, RunCheck } from './checkRunner'
import { detectGenericBuild, runGenericBuild } from './detectGenericBuild'
import { buildScriptOf, runScript } from '../project/projectScripts'
import { maxReportLength, errorExcerpt } from './errorExcerpt'
import { verifyPythonSyntax } from './verifyPythonSyntax'

interface BuildCheck {
  folder: string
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
  return script ? judgeBuild(await runScript(script, { run, signal, timeoutMs: 180_000 })) : passed
}

/** Whether a build script also checks the types. */
export const checksTypes = (script: string): boolean =>
  /\b(?:vue-)?tsc\b|\b(?:next|ng|react-scripts) build\b/.test(script)

function judgeBuild(result: CheckRun): CheckResult {
  const { kind, exitCode } = result
  if (kind !== 'exited') return inconclusive('构建', result)
  const output = errorExcerpt(result.output, maxReportLength)
  if (exitCode === 0) return { ok: true, output }
  if (failedDownload.test(result.output)) return unchecked('构建要从网上下载文件，没有成功，所以没有验证')
  const report = `❌ 构建失败（exit code ${exitCode}）：\n${output}`
  return { ok: false, output: report, whole: result.output, lacksProgram: lacksProgram(result) }
}

/** Matches messages of failed requests to other machines, such as those for web fonts. */
const failedDownload = /\bgetaddrinfo (?:ENOTFOUND|EAI_AGAIN)\b|Failed to fetch .+ from Google Fonts/
