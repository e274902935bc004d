import { basename } from 'node:path'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { outputFolderName } from '../../../workspace/folders/skippedFolders'

/** No build and no test reads them. */
const proseName =
  /\.(?:md|markdown|txt|rst|adoc|log|csv|docx?|xlsx?|pptx?|pdf|png|jpe?g|gif|webp|bmp|tmp|bak)$|^(?:LICENSE|NOTICE|AUTHORS|(?:docker-compose.*|compose)\.ya?ml|Dockerfile|\.(?:gitignore|gitattributes|dockerignore|editorconfig))$/i
/** Settings of editors and of the place where the code is kept. */
const serviceFolders = new Set(['.github', '.gitlab', '.vscode', '.idea', outputFolderName])
const namedLikeProse = /^(?:requirements.*|CMakeLists|constraints.*)\.txt$/i
/** Named like what one throws away after looking something up. */
const scratchName = /(?:^|\/)(?:__tmp|tmp[-_.])|(?:\.tmp|\.swp|~)$/i

/** The files by which a call may have broken a build or a test. */
export function sourcesChangedBy({ changedFiles = [] }: ToolExecutionRecord): string[] {
  return changedFiles.filter(isSource)
}

function isSource(path: string): boolean {
  const name = basename(path)
  if (path.split(/[\\/]/).some((part) => serviceFolders.has(part)) || isScratch(name)) return false
  return !proseName.test(name) || namedLikeProse.test(name)
}

/** `path` is relative to the folder of the task: where that lies says nothing. */
export function isScratch(path: string): boolean {
  return scratchName.test(path.replaceAll('\\', '/'))
}
