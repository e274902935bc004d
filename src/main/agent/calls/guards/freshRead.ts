import { isChangedByOthers } from '../../memory/isChangedByOthers'
import { getFileMtimeMs } from '../../memory/taskFileCache'
import type { ToolArgs } from '../../../tools/registry/types'
import { readText } from '../../../workspace/files/readText'
import { type Guard, run } from './Guard'

/**
 * An edit that was made up from memory hits the wrong place: the file must have been seen as it stands. A new text for a
 * whole file must not drop what the user has changed in it since the model saw it.
 */
export const freshRead: Guard = async ({ name, args, tool, effects }, { memory, task, earlierCalls }) => {
  const [target] = effects.writes
  if (!target || !(tool?.needsFreshRead || tool?.replacesFiles)) return run
  const seen = memory.fileReadCache.get(target)
  const mtimeMs = await getFileMtimeMs(target)
  if (mtimeMs === null) return run // the tool tells what there is instead
  if (seen?.mtimeMs === mtimeMs) return run
  const refuse = (answer: string) =>
    ({ kind: 'refuse', status: 'edit_requires_fresh_read', answer: `没有执行：${answer}` }) as const
  if (tool.needsFreshRead)
    return (await findsItsPlace(args, target))
      ? run
      : refuse(
          `${name} 要按文件现在的内容来写，而「${target}」还没有读过，或读过之后又变了。请先 file-read，再重新调用。`,
        )
  const records = [...task.toolExecutions, ...earlierCalls]
  return seen && (await isChangedByOthers(target, seen, records))
    ? refuse(`「${target}」在你上次看过之后被用户或别的程序改过。请先 file-read，保留这些改动，再重新写入。`)
    : run
}

/** Where an edit of a text names what it replaces, that stands there, or the tool fails and shows what does. */
async function findsItsPlace({ oldString }: ToolArgs, target: string): Promise<boolean> {
  if (typeof oldString !== 'string') return false
  return readText(target).then(
    () => true,
    () => false, // an office file, of which a cell is named by its address
  )
}
