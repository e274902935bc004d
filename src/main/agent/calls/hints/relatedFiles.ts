import { dependencyBlocks, formatDependencyPreview } from '../../../workspace/locate/dependencyPreview'
import { textOf } from '../../../models/request/messageContent'
import { getFileMtimeMs } from '../../memory/taskFileCache'
import type { BatchEnvironment } from '../BatchEnvironment'

/**
 * Returns the contents of files that are related to a file by imports, as far as they fit. Leaves out files that the
 * model has already seen in their current state or reads in the same batch.
 */
export async function relatedFiles(
  file: string,
  { task, memory, trace }: Pick<BatchEnvironment, 'task' | 'memory' | 'trace'>,
  room: number,
): Promise<string | undefined> {
  const seen = memory.shownRelatedFiles
  const latestMessage = task.messages.findLast(({ role }) => role === 'user')
  const preview = latestMessage ? textOf(latestMessage) : '' // contains the files that the goal mentions
  const blocks = []
  for (const block of await dependencyBlocks(file, task)) {
    if (trace.reads.has(block.path) || preview.includes(block.content)) continue
    const mtimeMs = (await getFileMtimeMs(block.path)) ?? 0
    const isKnown = [seen.get(block.path), memory.fileReadCache.get(block.path)?.mtimeMs].includes(mtimeMs)
    const { length } = JSON.stringify(block.text)
    if (isKnown || length > Math.min(room, trace.roomForRelatedFiles)) continue
    room -= length
    trace.roomForRelatedFiles -= length
    seen.set(block.path, mtimeMs)
    blocks.push(block)
  }
  return blocks.length > 0 ? formatDependencyPreview(file, blocks) : undefined
}
