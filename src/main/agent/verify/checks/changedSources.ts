import { basename } from 'node:path'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { outputFolderName } from '../../../workspace/folders/skippedFolders'

/** No build and no test reads them. */
const proseName =
  /\.(?:md|markdown|txt|rst|adoc|log|csv|docx?|xlsx?|pptx?|pdf|png|jpe?g|gif|webp|bmp|tmp|bak)$|^(?:LICENSE|NOTICE|AUTHORS|\.gitignore|\.editorconfig)$/i
const namedLikeProse = /^(?:requirements.*|CMakeLists|constraints.*)\.txt$/i
/** Named like what one throws away after looking something up. */
const scratchName = /(?:^|\/)(?:__tmp|tmp[-_.])|(?:\.tmp|\.swp|~)$/i

/** The files by which a call may have broken a build or a test. */
export function sourcesChangedBy({ changedFiles = [] }: ToolExecutionRecord): string[] {
  return changedFiles.filter(isSource)
}

function isSource(path: string): boolean {
  const name = basename(path)
  if (path.split(/[\\/]/).includes(outputFolderName) || isScratch(name)) return false
  return !proseName.test(name) || namedLikeProse.test(name)
}

/** `path` is relative to the folder of the task: where that lies says nothing. */
export function isScratch(path: string): boolean {
  return scratchName.test(path.replaceAll('\\', '/'))
}
