import { dependencyBlocks, formatDependencyPreview } from '../../../workspace/locate/buildDependencyPreview'
import { getFileMtimeMs } from '../../memory/taskFileCache'
import type { CallSurroundings } from '../PreparedCall'

/** So much the model is shown after one batch: it can read what else it needs. */
const longestShown = 12_000
const mostFiles = 3

/** What stands in the files that are bound to those just written, as far as the model has not seen it. */
export async function relatedFiles(files: string[], around: CallSurroundings): Promise<string[]> {
  const { state, loopState } = around
  const seen = loopState.shownRelatives
  let room = longestShown
  const previews: string[] = []
  for (const file of files.slice(0, mostFiles)) {
    const blocks = []
    for (const block of await dependencyBlocks(file, state)) {
      const mtimeMs = await getFileMtimeMs(block.path)
      const isKnown = [seen.get(block.path), loopState.fileReadCache.get(block.path)?.mtimeMs].includes(
        mtimeMs ?? 0,
      )
      if (isKnown || block.text.length > room) continue
      room -= block.text.length
      seen.set(block.path, mtimeMs ?? 0)
      blocks.push(block)
    }
    if (blocks.length > 0) previews.push(formatDependencyPreview(file, blocks))
  }
  return previews
}
