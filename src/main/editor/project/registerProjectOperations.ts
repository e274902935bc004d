/*
 * Registers handlers on the bridge for a project's index, for the context given to a model and for
 * text comparison. The indexer lives as long as the registration, and a build for another folder
 * replaces it, so one project is known at a time.
 */
import { failure } from '../../../shared/result'
import { computeDiff, formatUnifiedDiff } from '../../../shared/text/diff/computeDiff'
import type { Bridge } from '../../bridge/bridge'
import { ContextBuilder } from './ContextBuilder'
import { ProjectIndexer } from './ProjectIndexer'

/** Answers what `editor.*` asks of a project and its texts, for which no language server is needed. */
export function registerProjectOperations(bridge: Bridge): void {
  let indexer: ProjectIndexer | undefined
  bridge.handle('editor', {
    async buildProjectIndex(folder) {
      if (!folder) return failure('No workspace path')
      // Assigned ahead of the build, not after it: until the worker's entries arrive, searches
      // find nothing, even if an earlier index had matches. An error is returned as a failure and
      // doesn't bring that index back.
      indexer = new ProjectIndexer(folder)
      try {
        const { totalFiles, totalSymbols } = await indexer.buildIndex()
        return { success: true, totalFiles, totalSymbols }
      } catch (error) {
        return failure(error)
      }
    },
    searchProjectSymbols: (query) => indexer?.searchSymbols(query) ?? [],
    getProjectSummary: () => indexer?.getProjectSummary() ?? 'No project indexed',
    async buildCodeContext(request) {
      const builder = new ContextBuilder()
      if (indexer) builder.setIndexer(indexer)
      const context = await builder.buildContext(request)
      return { context, formatted: builder.formatForLLM(context) }
    },
    computeDiff({ oldText, newText }) {
      const diff = computeDiff(oldText, newText)
      return { diff, unified: formatUnifiedDiff(diff) }
    },
  })
}
