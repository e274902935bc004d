/*
 * Creates the handlers that index, search and summarize a project, describe it for a model and
 * compare texts. They share one indexer, held in the closure: a build replaces it and the others
 * read it. Comparing texts needs no index.
 */
import type { PartOf } from '../../../shared/hostApi/hostApi'
import { failure } from '../../../shared/result'
import { computeDiff, formatUnifiedDiff } from '../../../shared/text/diff/computeDiff'
import { ContextBuilder } from './ContextBuilder'
import { ProjectIndexer } from './ProjectIndexer'

/** The part of `editor.*` that works on a project or on texts without a language server. */
export function projectOperations() {
  let indexer: ProjectIndexer | undefined
  return {
    async buildProjectIndex(folder) {
      if (!folder) return failure('No workspace path')
      // The new indexer takes over before its build is awaited, so a search made meanwhile sees
      // only what the worker has delivered so far. After a failed build it stays, and the former
      // index is gone.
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
  } satisfies PartOf<'editor'>
}
