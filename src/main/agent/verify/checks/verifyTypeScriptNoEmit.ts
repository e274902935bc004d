import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { foldersUpFrom } from '../../../base/files/paths'
import { privateTempFolder } from '../../../base/files/privateTempFolder'
import { packagesRootOf } from '../../../tools/commands/packageManager'
import { readManifest } from '../../../tools/commands/projectFiles'
import { type CheckResult, passed, inconclusive } from './CheckResult'
import type { CheckRun, RunCheck } from './checkRunner'
import { packagesIn } from '../project/packages'
import { maxReportLength, errorExcerpt } from './errorExcerpt'

interface TypeCheck {
  folder: string
  /** The project's own folder, of which `folder` is a copy. */
  original: string
  signal?: AbortSignal
}

/** Checks the types with the project's own TypeScript compiler. */
export async function verifyTypeScriptNoEmit(check: TypeCheck, run: RunCheck): Promise<CheckResult> {
  const { folder } = check
  if (!existsSync(join(folder, 'tsconfig.json'))) return passed
  // vue-tsc is needed to check .vue files.
  const program = findOwnTool(folder, 'vue-tsc') ?? findOwnTool(folder, 'tsc')
  if (!program) {
    const wanted = [folder, packagesRootOf(folder)].flatMap((at) => Object.keys(packagesIn(readManifest(at))))
    if (!wanted.includes('typescript')) return passed
    const output = '没有安装 typescript，请先运行 npm install 安装依赖。'
    return { ok: false, output, lacksProgram: true }
  }
  const result = await runCompiler(program, check, run)
  if (result.kind !== 'exited') return inconclusive('类型检查', result)
  const output = errorExcerpt(result.output || '(类型检查通过)', maxReportLength)
  return { ok: result.exitCode === 0, output, whole: result.output }
}

/**
 * Runs the compiler with its state from the project's last check, so that it only checks what has changed since. The
 * state refers to the project's files by relative paths, so it has to lie in the folder while the compiler runs.
 */
async function runCompiler(
  program: string,
  { folder, original, signal }: TypeCheck,
  run: RunCheck,
): Promise<CheckRun> {
  const start = (...args: string[]) =>
    run({ program, args: ['--noEmit', ...args] }, { folder, signal, timeoutMs: 120_000 })
  if (!canContinue(program)) return start()
  const name = `${createHash('sha256').update(original).digest('hex').slice(0, 32)}.tsbuildinfo`
  const [kept, used] = [join(privateTempFolder('types'), name), join(folder, name)]
  // Moved, not copied: a command could have put a link there, and a copy would contain the file outside.
  await rename(kept, used).catch(() => {}) // there is none before the first check
  const result = await start('--incremental', '--tsBuildInfoFile', name)
  await rename(used, kept).catch(() => {}) // the first check was stopped; the next one starts anew
  return result
}

/** Whether the compiler can keep its state without emitting files, which TypeScript can since version 4. */
function canContinue(program: string): boolean {
  const { version } = readManifest(join(dirname(program), '../typescript'))
  return Number.parseInt(String(version), 10) >= 4
}

/** Returns the path of a program in the `node_modules` of the project or of a folder above it. */
function findOwnTool(folder: string, name: string): string | undefined {
  const ending = process.platform === 'win32' ? '.cmd' : ''
  const places = foldersUpFrom(folder).map((path) => join(path, 'node_modules', '.bin', name + ending))
  return places.find((path) => existsSync(path))
}
