import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { foldersUpFrom } from '../../../base/files/paths'
import { packagesRootOf } from '../../../tools/commands/packageManager'
import { readManifest } from '../../../tools/commands/projectFiles'
import { type CheckResult, passed, inconclusive } from './CheckResult'
import type { RunCheck } from './checkRunner'
import { packagesIn } from '../project/packages'
import { maxReportLength, errorExcerpt } from './errorExcerpt'

/** Checks the types with the project's own TypeScript compiler. */
export async function verifyTypeScriptNoEmit(
  folder: string,
  run: RunCheck,
  signal?: AbortSignal,
): Promise<CheckResult> {
  if (!existsSync(join(folder, 'tsconfig.json'))) return passed
  // vue-tsc is needed to check .vue files.
  const program = findOwnTool(folder, 'vue-tsc') ?? findOwnTool(folder, 'tsc')
  if (!program) {
    const wanted = [folder, packagesRootOf(folder)].flatMap((at) => Object.keys(packagesIn(readManifest(at))))
    if (!wanted.includes('typescript')) return passed
    const output = `验证目录 ${folder} 下未安装 typescript 依赖（无 node_modules/.bin/tsc）。请先在真实项目目录（若有 cd 切换，以切换后的目录为准）执行 npm install 安装依赖；若该目录不是目标项目，请确认构建产物路径。`
    return { ok: false, output }
  }
  const result = await run({ program, args: ['--noEmit'] }, { folder, signal, timeoutMs: 120_000 })
  if (result.kind !== 'exited') return inconclusive('类型检查', result)
  const output = errorExcerpt(result.output || '(类型检查通过)', maxReportLength)
  return { ok: result.exitCode === 0, output, whole: result.output }
}

/** Returns the path of a program in the `node_modules` of the project or of a folder above it. */
function findOwnTool(folder: string, name: string): string | undefined {
  const ending = process.platform === 'win32' ? '.cmd' : ''
  const places = foldersUpFrom(folder).map((path) => join(path, 'node_modules', '.bin', name + ending))
  return places.find((path) => existsSync(path))
}
