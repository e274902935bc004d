import { getFileMtimeMs } from '../../memory/taskFileCache'
import type { ToolArgs } from '../../../tools/registry/types'
import { readText } from '../../../workspace/files/readText'
import { type Guard, run } from './Guard'

/** An edit that was made up from memory hits the wrong place: the file must have been seen as it stands. */
export const freshRead: Guard = async ({ name, args, tool, effects }, { memory }) => {
  const [target] = effects.writes
  if (!tool?.needsFreshRead || !target) return run
  const mtimeMs = await getFileMtimeMs(target)
  if (mtimeMs === null) return run // the tool tells what there is instead
  if (memory.fileReadCache.get(target)?.mtimeMs === mtimeMs || (await findsItsPlace(args, target))) return run
  return {
    kind: 'refuse',
    status: 'edit_requires_fresh_read',
    answer: `没有执行：${name} 要按文件现在的内容来写，而「${target}」还没有读过，或读过之后又变了。请先 file-read，再重新调用。`,
  }
}

/** Where an edit of a text names what it replaces, that stands there, or the tool fails and shows what does. */
async function findsItsPlace({ oldString }: ToolArgs, target: string): Promise<boolean> {
  if (typeof oldString !== 'string') return false
  return readText(target).then(
    () => true,
    () => false, // an office file, of which a cell is named by its address
  )
}
