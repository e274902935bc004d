import { resolve } from 'node:path'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { entryAt } from '../../../base/files/fileEntry'
import { extractDeclaredFilePaths } from './extractDeclaredFilePaths'

interface DoneWork {
  /** All calls of the task that succeeded and can have changed or run something. */
  deeds: ToolExecutionRecord[]
  workspacePath: string
}

export const PASTED_CODE = '（对话中贴出的代码）'
const UNNAMED_FILES = '文件的改动'

/** What an answer says was done though nothing in the task has done it; empty when its word may stand. */
export function detectUnwrittenClaims(answer: string, work: DoneWork): string[] {
  const files = extractDeclaredFilePaths(answer).filter((file) => !isBacked(file, work))
  if (files.length > 0) return files.slice(0, 8)
  if (pastesCode(answer) && !work.deeds.some(({ changedFiles, document }) => changedFiles ?? document))
    return [PASTED_CODE]
  return work.deeds.length === 0 && claimsUnnamedFiles(answer) ? [UNNAMED_FILES] : []
}

/** A command or a tool of a server may have made a file that only its arguments name, or not even these. */
function isBacked(file: string, { deeds, workspacePath }: DoneWork): boolean {
  const name = file.replaceAll('\\', '/').split('/').at(-1) ?? file
  const isNamed = deeds.some(({ args, changedFiles = [], document }) =>
    [...changedFiles, document ?? '', JSON.stringify(args)].some((text) => text.includes(name)),
  )
  if (isNamed) return true
  const begun = Math.min(...deeds.map(({ timestamp }) => timestamp))
  const changedAt = entryAt(resolve(workspacePath, file))?.mtimeMs
  return changedAt !== undefined && changedAt >= begun
}

const fencedCode = /```[a-z]*[^\S\n]*\n((?:(?!```)[^]){200,}?)```/i
const code = /<template|\bimport\s|require\(|\bexport\s+default|\bconst\s+\w+\s*=/
const landed = /已(?:真实)?落盘|所有代码|代码已|可以(?:如实)?评估|评估\s*YES|任务完成|全部完成|真实写入文件/i

function pastesCode(answer: string): boolean {
  return landed.test(answer) && code.test(fencedCode.exec(answer)?.[1] ?? '')
}

const deed =
  /(?:已经?|都|刚刚?)[^，。；\n]{0,40}(?:写入|写好|写到|保存|存到|存为|改成|改为|改好|修改|创建|新建|建好|删除|删掉|移到|放到)|(?:写|改|存|建|删|修)好了|\bI(?:'ve| have) (?:\w+ )?(?:created|written|saved|updated|changed|fixed|deleted|moved)\b/i
const file =
  /文件|目录|(?<![\w.-])(?!(?:node|vue|react|next|nuxt|three|express)\.js\b)[\w-]+\.[a-z]\w{0,4}\b/i
const offer = /如果|需要|可以|是否|要不要|\bif\b|\bcan\b/i

/** In one sentence, and not as an offer. */
function claimsUnnamedFiles(answer: string): boolean {
  return answer
    .split(/[。！？!?\n]/)
    .some((sentence) => deed.test(sentence) && file.test(sentence) && !offer.test(sentence))
}
