import { shellQuoted } from '../../../base/text/shellQuoted'
import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { parseRecord } from '../../../../shared/record'
import { expandHomePath } from '../../../base/files/paths'
import { literalPattern } from '../../../base/text/literalPattern'
import { readCommands } from '../../../tools/commands/reading/readCommands'
import { placesOf } from '../../../tools/commands/reading/words/ShellWord'
import { placeOf } from '../../../tools/commands/placeOf'
import { adviseFolder, advisePath } from './advisePath'
import { probeCandidates } from '../probe/probeCandidates'
import { type CallSurroundings, type PreparedCall, prepareCall } from '../PreparedCall'

/** A call that reads a file where there is none gets the one that it means, if that is sure. What changes files never does. */
export async function correctPath(call: PreparedCall, around: CallSurroundings): Promise<PreparedCall> {
  const { tool, args, context, effects } = call
  const { stream, task, memory } = around
  const corrected = (changed: object, pathNote: string): PreparedCall => ({
    ...prepareCall({ ...call, args: { ...args, ...changed } }, around),
    pathNote,
  })
  if (typeof args.command === 'string' && task.workspacePath) {
    const command = rewriteShellMetaPaths(args.command, placeOf(args, context).folder, task.workspacePath)
    if (command === args.command) return call
    stream.emitOperation('📍 自动纠偏 shell 命令路径 → 真实项目文件')
    return corrected({ command }, metaPathNote(task.workspacePath))
  }
  const isLook = effects.reads.length > 0 && effects.writes.length + effects.deletes.length === 0
  if (!(tool?.showsFiles || isLook) || typeof args.path !== 'string') return call
  const path = resolve(context.currentCwd || task.workspacePath, expandHomePath(args.path))
  const errors = [task.goal, ...memory.errorHistory].join('\n')
  const advice = tool?.showsFiles
    ? await advisePath(path, task.workspacePath, errors, (files) => probeCandidates(files, errors, around))
    : await adviseFolder(path, task.workspacePath)
  if (!advice) return call
  stream.emitOperation('📍 自动纠偏读取路径 → 真实项目文件')
  return corrected({ path: advice.path }, advice.guidance)
}

const onlyPrints = /^(?:cat|head|tail|less|grep|ls|cd)$/
const metaFile = /(?:^|[\\/])(?:\.npm[\\/]_logs|\.git|\.rezazevar)[\\/](.+)$/

/**
 * npm names its log at the end of an error, and models then look for the project's files beside it. A line that does
 * more than look stays as it is: the same path may be deleted in it.
 */
function rewriteShellMetaPaths(line: string, folder: string, workspace: string): string {
  const calls = readCommands(line, folder)
  if (!calls.every(({ name, redirects }) => onlyPrints.test(name) && redirects.length === 0)) return line
  return calls.reduce((rewritten, { args, folders }) => {
    for (const word of args) {
      const [path = ''] = word.isUnknown || word.isPattern ? [] : placesOf(word, folders)
      const name = metaFile.exec(path)?.[1]
      const target = name && join(workspace, name)
      if (target && !existsSync(path) && existsSync(target))
        rewritten = rewritten.replace(wholeWord(word.raw), () => quoted(target))
    }
    return rewritten
  }, line)
}

const wholeWord = (word: string) => new RegExp(String.raw`(?<![^\s;&|(])${literalPattern(word)}(?![^\s;&|)])`)

const quoted = (path: string): string => (/^[\w./-]+$/.test(path) ? path : shellQuoted(path))

const metaPathNote = (workspace: string) =>
  `📍 shell 命令里引用了 npm 日志 / 元数据目录（.npm/_logs 等）下的文件，已自动重定向到真实项目目录 ${workspace} 下的同名文件——那些副本不是你要修的项目文件，npm 报错里提到的文件永远在命令运行的目录（项目根）下。`

/** The result with what the model must know of its path. */
export function withPathNote(result: string, { pathNote, tool }: PreparedCall): string {
  if (!pathNote) return result
  if (tool?.showsFiles) return `【路径自动纠偏说明】\n${pathNote}\n\n── 以下是真实文件内容 ──\n${result}`
  const fields = parseRecord(result)
  return fields ? JSON.stringify({ ...fields, _pathCorrectionNote: pathNote }, null, 2) : result
}
