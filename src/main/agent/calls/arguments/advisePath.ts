import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { basename, join, relative } from 'node:path'
import { shellQuoted } from '../../../base/text/shellQuoted'
import { parseRecord } from '../../../../shared/record'
import { extractJsonParseError, type JsonParseErrorInfo } from '../../../tools/files/extractJsonParseError'
import { correctDirectoryName } from '../../../workspace/locate/correctDirectoryName'
import { disambiguateFile } from '../../../workspace/locate/disambiguateFile'
import { findSameNameFiles } from '../../../workspace/locate/findSameNameFiles'

interface PathAdvice {
  path: string
  /** For the model: what was changed, and why. */
  guidance: string
}

/**
 * The file that a call means by a path where there is none: a copy beside npm's logs, a folder written a little wrong,
 * or one of several files of that name, when an error text tells which. What exists as it was named stays as it is.
 */
export async function advisePath(
  path: string,
  workspace: string,
  errorText: string,
  /** Finds out by trying where nothing else tells. */
  probe?: (candidates: string[]) => Promise<string | undefined>,
): Promise<PathAdvice | undefined> {
  if (!workspace || existsSync(path)) return undefined
  if (/[\\/]\.npm[\\/]/.test(path)) return besideLogs(path, workspace, errorText)
  const corrected = await adviseFolder(path, workspace)
  if (corrected) return corrected
  // Without an error that speaks of it, a file of that name is only a guess: the tool names it.
  if (!errorText.includes(basename(path))) return undefined
  const { resolved, layer, candidates } = await disambiguateFile(basename(path), workspace, errorText)
  const found = resolved ?? (candidates.length > 1 ? await probe?.(candidates) : undefined)
  if (!found) return undefined
  const file = relative(workspace, found)
  return {
    path: found,
    guidance: resolved
      ? `📍 同名文件消歧（第${layer}层）：${path} 不存在，已按报错里的堆栈路径 / 服务名 / 函数名锁定 ${file}。\n【学习要点】同名文件必须用完整路径 / 包名 / 函数名消歧，绝不只看文件名就动刀。`
      : `📍 同名文件消歧（第四层沙箱探测）：你请求读取 ${path}，项目内有 ${candidates.length} 个同名文件，前三层无法唯一锁定；已通过真实沙箱探测（编译隔离 / 重放）锁定唯一正确的 ${file}。\n【学习要点】同名文件必须用完整路径 / 包名 / 函数名 + 运行时探测消歧，绝不只看文件名就动刀。`,
  }
}

/** The same for a call that looks through a folder. */
export async function adviseFolder(path: string, workspace: string): Promise<PathAdvice | undefined> {
  const corrected = workspace && (await correctDirectoryName(path, workspace))
  if (!corrected) return undefined
  return {
    path: corrected,
    guidance: `📍 目录名已自动纠偏：你请求读取的路径 ${path} 中目录名拼写有误（或不存在），已自动改为实际存在的 ${corrected}。请后续使用该正确路径，避免反复读取不存在的文件。`,
  }
}

async function besideLogs(
  path: string,
  workspace: string,
  errorText: string,
): Promise<PathAdvice | undefined> {
  const name = basename(path)
  const problem = extractJsonParseError(errorText)
  const broken = problem?.file === name ? await findJsonErrorFile(workspace, name, problem) : undefined
  const target = broken ?? join(workspace, name)
  if (!existsSync(target)) return undefined
  return {
    path: target,
    guidance: [
      `📍 读取路径已自动纠偏：你请求读取 ${path}。该路径位于 npm 日志 / 元数据目录，不是项目文件。npm 报错里提到的文件永远在命令实际运行的目录下，已改读 ${target}。${broken ? '（已用 npm 报错的解析失败特征在工作区内精确定位到该出错文件）' : ''}`,
      '【学习要点】npm 报错末尾 "A complete log ... in: .../_logs/...-debug-0.log" 只是调试日志的存放位置，绝不可作为要修复的文件；真实文件永远在命令运行的目录里。',
      ...(problem ? [repairGuide(target, problem)] : []),
    ].join('\n'),
  }
}

/** Of several files of one name, the one that can't be parsed where the error says. */
async function findJsonErrorFile(
  workspace: string,
  name: string,
  { near = '' }: JsonParseErrorInfo,
): Promise<string | undefined> {
  const plain = (text: string) => text.replace(/\\[nt]|\s+/g, '')
  const [excerpt = ''] = (near.replaceAll('\\"', '"').match(/[\w&./=\s-]{4,}/g) ?? []).toSorted(
    (a, b) => b.length - a.length,
  )
  const files = await Promise.all(
    (await findSameNameFiles(workspace, name)).map(async (path) => {
      const text = await readFile(path, 'utf8').catch(() => '')
      const holdsExcerpt = excerpt !== '' && plain(text).includes(plain(excerpt))
      return { path, score: (parseRecord(text) ? 0 : 2) + (holdsExcerpt ? 1 : 0) }
    }),
  )
  const [best] = files.toSorted((a, b) => b.score - a.score)
  return best && best.score > 0 ? best.path : undefined
}

function repairGuide(path: string, { kind, position, near }: JsonParseErrorInfo): string {
  const place = position === undefined ? '出错位置' : `第 ${position} 字节`
  return `【修复指引】这是 npm 报的 JSON 解析错误（${kind}${position === undefined ? '' : `，position ${position}`}）：请直接读取上面已纠偏的文件，定位 ${place} 附近、未转义的控制字符（如制表符 / 换行被直接写进字符串），将其移除或转义（\\t / \\n），然后校验：node -e 'JSON.parse(require("fs").readFileSync(process.argv[1], "utf8"))' ${shellQuoted(path)}${near ? `。报错上下文 near="${near.slice(0, 80)}"` : ''}`
}
