import { getFileMtimeMs } from '../../memory/taskFileCache'
import { replaceText } from '../../../tools/files/edits/replaceText'
import type { ToolArgs } from '../../../tools/registry/types'
import { readText } from '../../../workspace/files/readText'
import { type Guard, run } from './Guard'

/** An edit that was made up from memory hits the wrong place: the file must have been seen as it stands. */
export const freshRead: Guard = async ({ name, args, tool, effects }, { memory }) => {
  const [target] = effects.writes
  if (!tool?.needsFreshRead || !target) return run
  const mtimeMs = await getFileMtimeMs(target)
  if (mtimeMs === null) return run // the tool tells what there is instead
  if (memory.fileReadCache.get(target)?.mtimeMs === mtimeMs || (await fits(args, target))) return run
  return {
    kind: 'refuse',
    status: 'edit_requires_fresh_read',
    answer: `没有执行：${name} 要按文件现在的内容来写，而「${target}」还没有读过，或读过之后又变了。请先 file-read，再重新调用。`,
  }
}

/** Whoever can name the text that is to be replaced knows the file. */
async function fits({ oldString, newString, replaceAll }: ToolArgs, target: string): Promise<boolean> {
  if (typeof oldString !== 'string') return false
  try {
    const { content } = await readText(target)
    return replaceText(content, oldString, String(newString), replaceAll === true).replaced > 0
  } catch {
    return false // it does not stand there, or not only once
  }
}
