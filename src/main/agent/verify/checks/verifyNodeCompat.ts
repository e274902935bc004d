/*
 * Compares the installed Node with the manifest's `engines` range and looks for dependency
 * problems in the output of `npm ls`. Both parts add to one list of problems, which becomes a
 * single message. The result is `ok` in every case, so findings inform but never block.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../../../shared/record'
import { packageManagerOf } from '../../../tools/commands/packageManager'
import { readManifest } from '../../../tools/commands/projectFiles'
import { type CheckResult, passed } from './CheckResult'
import type { RunCheck } from './checkRunner'

const kinds = [
  { mark: 'UNMET DEPENDENCY', most: 5, title: '存在未满足的依赖（UNMET DEPENDENCY）' },
  { mark: 'invalid:', most: 5, title: '存在版本不匹配的依赖（invalid）' },
  { mark: 'extraneous', most: 3, title: '存在多余依赖（extraneous）' },
]

/** Whether the user's Node and the installed packages fit what the project asks for: a hint, whatever it is. */
export async function verifyNodeCompat(
  folder: string,
  run: RunCheck,
  signal?: AbortSignal,
): Promise<CheckResult> {
  if (!existsSync(join(folder, 'package.json'))) return passed
  const { engines } = readManifest(folder)
  const problems: string[] = []
  const options = { folder, signal, timeoutMs: 60_000 }
  const range = isRecord(engines) && typeof engines.node === 'string' ? engines.node : ''
  if (range) {
    const { stdout } = await run({ program: 'node', args: ['--version'] }, options)
    const version = stdout.trim()
    if (isTooOld(version, range))
      problems.push(`Node 版本不满足 engines 要求：package.json 要求 ${range}，当前 ${version}`)
  }
  // The listing comes from npm, so it is used only where npm manages the project and packages are
  // installed.
  if (existsSync(join(folder, 'node_modules')) && packageManagerOf(folder) === 'npm') {
    const { output } = await run({ program: 'npm', args: ['ls', '--depth=0'] }, options)
    problems.push(...dependencyProblems(output.slice(0, 2500)))
  }
  if (problems.length === 0)
    return { ok: true, output: '依赖与运行环境兼容性检查通过（Node 版本满足 engines，依赖树一致）' }
  return { ok: true, output: `⚠️ 提示：兼容性检查发现以下问题，建议处理后再继续：\n${problems.join('\n\n')}` }
}

/**
 * Compares major versions only, using the first number in each text. With `>=18`, v16.3.0 is too
 * old; with `>18`, v18 is as well, hence the `<=`. A range with only an upper bound, such as
 * `<20`, can't make a version too old. If either text has no number, the comparison with NaN is
 * false, so a run that printed no version raises no problem.
 */
export function isTooOld(version: string, range: string): boolean {
  const current = Number(/\d+/.exec(version)?.[0] ?? Number.NaN)
  const wanted = Number(/\d+/.exec(range)?.[0] ?? Number.NaN)
  if (range.includes('<') && !range.includes('>')) return false
  return />(?!=)/.test(range) ? current <= wanted : current < wanted
}

function dependencyProblems(output: string): string[] {
  const lines = output.split('\n')
  return kinds.flatMap(({ mark, most, title }) => {
    // Cuts off what precedes the mark, such as the branches that npm draws for its tree.
    const found = lines.flatMap((line) => (line.includes(mark) ? [line.slice(line.indexOf(mark))] : []))
    return found.length > 0 ? [`${title}：\n${found.slice(0, most).join('\n')}`] : []
  })
}
