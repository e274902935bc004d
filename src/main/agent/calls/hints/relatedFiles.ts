import { dependencyBlocks, formatDependencyPreview } from '../../../workspace/locate/buildDependencyPreview'
import { getFileMtimeMs } from '../../memory/taskFileCache'
import type { BatchSurroundings } from '../BatchSurroundings'

const mostFiles = 3

/**
 * What stands in the files that are bound to these, a text for each file that has any: whole ones as far as there is
 * room, and none that the model has seen as it stands.
 */
export async function relatedFiles(
  files: string[],
  { task, memory, trace }: Pick<BatchSurroundings, 'task' | 'memory' | 'trace'>,
  room = Infinity,
): Promise<string[]> {
  const seen = memory.shownRelatives
  const previews: string[] = []
  for (const file of files.slice(0, mostFiles)) {
    const blocks = []
    for (const block of await dependencyBlocks(file, task)) {
      const mtimeMs = (await getFileMtimeMs(block.path)) ?? 0
      const isKnown = [seen.get(block.path), memory.fileReadCache.get(block.path)?.mtimeMs].includes(mtimeMs)
      const { length } = JSON.stringify(block.text)
      if (isKnown || length > Math.min(room, trace.roomForRelatives)) continue
      room -= length
      trace.roomForRelatives -= length
      seen.set(block.path, mtimeMs)
      blocks.push(block)
    }
    if (blocks.length > 0) previews.push(formatDependencyPreview(file, blocks))
  }
  return previews
}
