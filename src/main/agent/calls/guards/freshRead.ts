import { isChangedByOthers } from '../../memory/isChangedByOthers'
import { getFileMtimeMs } from '../../memory/taskFileCache'
import type { ToolArgs } from '../../../tools/registry/types'
import { readText } from '../../../workspace/files/readText'
import { type Guard, run } from './Guard'

/**
 * Refuses edits that are based on outdated content: line-based edits of a file that the model hasn't read in its
 * current state, and overwriting a file that the user has changed since the model read it.
 */
export const freshRead: Guard = async ({ name, args, tool, effects }, { memory, task, earlierCalls }) => {
  const [target] = effects.writes
  if (!target || !(tool?.needsFreshRead || tool?.replacesFiles)) return run
  const seen = memory.fileReadCache.get(target)
  const mtimeMs = await getFileMtimeMs(target)
  if (mtimeMs === null) return run // the tool reports the missing file
  if (seen?.mtimeMs === mtimeMs && !seen.hasUnseenChanges) return run
  const refuse = (answer: string) =>
    ({ kind: 'refuse', status: 'edit_requires_fresh_read', answer: `没有执行：${answer}` }) as const
  if (tool.needsFreshRead)
    return (await identifiesPlace(args, target))
      ? run
      : refuse(
          `${name} 要按文件现在的内容来写，而「${target}」还没有读过，或读过之后又变了。请先 file-read，再重新调用。`,
        )
  const records = [...task.toolExecutions, ...earlierCalls]
  return seen && (await isChangedByOthers(target, seen, records))
    ? refuse(`「${target}」在你上次看过之后被用户或别的程序改过。请先 file-read，保留这些改动，再重新写入。`)
    : run
}

/**
 * Whether the edit identifies its place by the replaced text. Then it is safe without a fresh read, because the tool
 * fails if the text isn't found.
 */
async function identifiesPlace({ oldString }: ToolArgs, target: string): Promise<boolean> {
  if (typeof oldString !== 'string') return false
  return readText(target).then(
    () => true,
    () => false, // an office file, in which cells are identified by address
  )
}
