import type { ChatMessage } from '../../../../../shared/conversation'
import { isReadableDocument } from '../../../../../shared/isReadableDocument'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { markdownOf } from '../../../../fileTypes/paths'
import type { ChatArtifact } from '../../../../stores/artifacts/artifacts'
import type { AgentTask } from '../../../../stores/tasks/agentTask'
import type { ShownFile } from '../../state/sidePanel'
import { remainingFiles } from '../../transcript/files/mergeFileChangesByPath'

export interface CreatedFile extends ShownFile {
  /** The file was written by tool calls as part of a project, and isn't a finished document. */
  isWork?: true
}

interface CreatedFilesInput {
  messages: readonly Pick<ChatMessage, 'generatedFiles'>[]
  /** Newest first. */
  tasks: readonly Pick<AgentTask, 'files' | 'fileChanges'>[]
  /** The artifacts of this conversation. */
  artifacts: readonly ChatArtifact[]
  currentPath?(path: string): string
}

/** Returns a file's current path, and its last known preview. */
export function currentFile(
  file: ShownFile,
  artifacts: readonly ChatArtifact[],
  currentPath: (path: string) => string,
): ShownFile {
  const path = currentPath(file.path)
  const made = artifacts.find((made) => made.path && currentPath(made.path) === path)
  return { ...file, path, ...(made?.html && { html: made.html, size: made.size }) }
}

/** Returns the files that were created in a conversation and still exist, the latest first. */
export function createdFiles({
  messages,
  tasks,
  artifacts,
  currentPath = (path) => path,
}: CreatedFilesInput): CreatedFile[] {
  const files = new Map<string, CreatedFile>()
  const add = ({ path: madeAt, name, size, html, isWork }: Partial<CreatedFile>) => {
    if (!madeAt || !name) return
    const path = currentPath(madeAt)
    const known = files.get(path)
    files.delete(path) // keeps the latest file at the end
    files.set(path, {
      ...{ path, name, size: size ?? known?.size, html: html || known?.html },
      ...((isWork || known?.isWork) && { isWork: true }),
    })
  }
  for (const artifact of artifacts) add(artifact)
  for (const { generatedFiles = [] } of messages) generatedFiles.forEach(add)
  for (const task of tasks.toReversed()) {
    for (const { filePath: path, isNewFile, isDeletedFile, resolved } of task.fileChanges ?? []) {
      if (isDeletedFile ? !resolved : isNewFile && resolved) files.delete(path)
      else if (isNewFile && !isDeletedFile) add({ path, name: fileNameOf(path), isWork: true })
    }
    for (const file of remainingFiles(task))
      if (file.changeType === 'added' || files.has(currentPath(file.path))) add(file)
  }
  const copies = new Set([...files.keys()].filter((path) => /\.docx$/i.test(path)).map(markdownOf))
  return [...files.values()].filter(({ path }) => !copies.has(path)).toReversed()
}

/** Returns the name without the number that a new version of a document gets if the old file still exists. */
const titleOf = ({ name }: Pick<ShownFile, 'name'>) => name.replace(/ \(\d+\)(?=\.\w+$)/, '')

/** Returns the newest version of a document if there are several. `files` must be sorted with the latest first. */
export function newestVersion<File extends ShownFile>(
  files: readonly File[],
  of: Pick<ShownFile, 'name'>,
): File | undefined {
  if (!isReadableDocument(of.name)) return undefined
  const versions = files.filter((file) => titleOf(file) === titleOf(of))
  return versions.length > 1 ? versions[0] : undefined
}
