import { dependencyBlocks, formatDependencyPreview } from '../../../workspace/locate/dependencyPreview'
import { textOf } from '../../../models/request/messageContent'
import { runningTask } from '../../task/runningTasks'
import type { BatchEnvironment } from '../BatchEnvironment'

/**
 * Returns the contents of files that are related to a file by imports, as far as they fit. Leaves out files that the
 * model has already seen in the conversation or reads in the same batch.
 */
export async function relatedFiles(
  file: string,
  { task, memory, trace }: Pick<BatchEnvironment, 'task' | 'memory' | 'trace'>,
  room: number,
): Promise<string | undefined> {
  const known = runningTask(task.taskId)?.turn?.knownFiles ?? []
  const isKnown = (path: string) =>
    [...known, ...memory.shownRelatedFiles].includes(path) || memory.fileReadCache.has(path)
  const latestMessage = task.messages.findLast(({ role }) => role === 'user')
  const preview = latestMessage ? textOf(latestMessage) : '' // contains the files that the goal mentions
  const blocks = []
  for (const block of await dependencyBlocks(file, task)) {
    if (isKnown(block.path) || trace.reads.has(block.path) || preview.includes(block.content)) continue
    const { length } = JSON.stringify(block.text)
    if (length > Math.min(room, trace.roomForRelatedFiles)) continue
    room -= length
    trace.roomForRelatedFiles -= length
    memory.shownRelatedFiles.add(block.path)
    known.push(block.path) // stored with the turn, so that later turns don't show it again
    blocks.push(block)
  }
  return blocks.length > 0 ? formatDependencyPreview(file, blocks) : undefined
}
