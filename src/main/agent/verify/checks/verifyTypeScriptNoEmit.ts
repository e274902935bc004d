import { existsSync } from 'node:fs'
import { dirname, join, relative, resolve } from 'node:path'
import { packagesRootOf } from '../../../tools/commands/packageManager'
import { readManifest, scriptsOf } from '../../../tools/commands/projectFiles'
import { type CheckResult, passed, withoutVerdict } from './CheckResult'
import type { RunCheck } from './checkRunner'
import { packagesIn } from '../project/packages'
import { longestReport, tellingPart } from './tellingPart'

interface TypeCheck {
  folder: string
  /** Files that the task has changed, where that is known. */
  changed?: string[]
  signal?: AbortSignal
}

/** Lets the project's own compiler check its types. */
export async function verifyTypeScriptNoEmit(
  { folder, changed, signal }: TypeCheck,
  run: RunCheck,
): Promise<CheckResult> {
  if (!existsSync(join(folder, 'tsconfig.json'))) return passed
  // Only the compiler of Vue knows its files.
  const program = findOwnTool(folder, 'vue-tsc') ?? findOwnTool(folder, 'tsc')
  if (!program) {
    const wanted = [folder, packagesRootOf(folder)].flatMap((at) => Object.keys(packagesIn(readManifest(at))))
    if (!wanted.includes('typescript')) return passed
    const output = `验证目录 ${folder} 下未安装 typescript 依赖（无 node_modules/.bin/tsc）。请先在真实项目目录（若有 cd 切换，以切换后的目录为准）执行 npm install 安装依赖；若该目录不是目标项目，请确认构建产物路径。`
    return { ok: false, output }
  }
  const result = await run({ program, args: ['--noEmit'] }, { folder, signal, timeoutMs: 120_000 })
  if (result.kind !== 'exited') return withoutVerdict('类型检查', result)
  const output = tellingPart(result.output || '(类型检查通过)', longestReport)
  if (result.exitCode === 0) return { ok: true, output }
  const others = changed && !checksTypes(folder) ? faultyFiles(result.output, folder) : []
  if (others.length === 0 || others.some((file) => changed!.includes(file)))
    return { ok: false, output, whole: result.output }
  const names = others.slice(0, 3).map((file) => relative(folder, file))
  return { ok: true, output, note: `本次没有改动的文件里有类型错误：${names.join('、')}` }
}

/** Whether the project itself ever looks at its types: where nobody does, old faults lie about. */
function checksTypes(folder: string): boolean {
  const scripts = [folder, packagesRootOf(folder)].flatMap((at) => scriptsOf(readManifest(at)))
  return scripts.some(([, text]) => /\b(?:vue-)?tsc\b/.test(text))
}

function faultyFiles(output: string, folder: string): string[] {
  const names = Array.from(output.matchAll(/^(\S.*?)\(\d+,\d+\): error TS/gm), ([, name = '']) => name)
  return [...new Set(names)].map((name) => resolve(folder, name))
}

/** A program that the project has installed, or the workspace of packages around it. */
export function findOwnTool(folder: string, name: string): string | undefined {
  const ending = process.platform === 'win32' ? '.cmd' : ''
  for (let at = folder; ; at = dirname(at)) {
    const file = join(at, 'node_modules', '.bin', name + ending)
    if (existsSync(file)) return file
    if (dirname(at) === at) return undefined
  }
}
