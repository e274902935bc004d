import type { ChatMessage } from '../../../../../shared/conversation'
import { isReadableDocument } from '../../../../../shared/isReadableDocument'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { markdownOf } from '../../../../fileTypes/paths'
import type { ChatArtifact } from '../../../../stores/artifacts/artifacts'
import type { AgentTask } from '../../../../stores/tasks/agentTask'
import type { ShownFile } from '../../state/sidePanel'
import { filesLeft } from '../../transcript/files/mergeFileChangesByPath'

export interface MadeFile extends ShownFile {
  /** Written step by step, as the files of a project are; not announced as a finished document. */
  isWork?: true
}

interface MadeBy {
  messages: readonly Pick<ChatMessage, 'generatedFiles'>[]
  /** Newest first. */
  tasks: readonly Pick<AgentTask, 'files' | 'fileChanges'>[]
  /** Of this conversation. */
  artifacts: readonly ChatArtifact[]
  placeNow?(path: string): string
}

/** Where a file lies now, and how it looked when it was written last. */
export function fileNow(
  file: ShownFile,
  artifacts: readonly ChatArtifact[],
  placeNow: (path: string) => string,
): ShownFile {
  const path = placeNow(file.path)
  const made = artifacts.find((made) => made.path && placeNow(made.path) === path)
  return { ...file, path, ...(made?.html && { html: made.html, size: made.size }) }
}

/** The files that came into being in a conversation and are still there, the latest first. */
export function madeFiles({ messages, tasks, artifacts, placeNow = (path) => path }: MadeBy): MadeFile[] {
  const files = new Map<string, MadeFile>()
  const add = ({ path: madeAt, name, size, html, isWork }: Partial<MadeFile>) => {
    if (!madeAt || !name) return
    const path = placeNow(madeAt)
    const known = files.get(path)
    files.delete(path) // the latest stands last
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
    for (const file of filesLeft(task))
      if (file.changeType === 'added' || files.has(placeNow(file.path))) add(file)
  }
  const copies = new Set([...files.keys()].filter((path) => /\.docx$/i.test(path)).map(markdownOf))
  return [...files.values()].filter(({ path }) => !copies.has(path)).toReversed()
}

/** A document that is written anew gets the same title, and a number behind it where the old file lies beside it. */
const titleOf = ({ name }: Pick<ShownFile, 'name'>) => name.replace(/ \(\d+\)(?=\.\w+$)/, '')

/** The newest version of a document among files of which the latest come first, if there are several. */
export function newestVersion<File extends ShownFile>(
  files: readonly File[],
  of: Pick<ShownFile, 'name'>,
): File | undefined {
  if (!isReadableDocument(of.name)) return undefined
  const versions = files.filter((file) => titleOf(file) === titleOf(of))
  return versions.length > 1 ? versions[0] : undefined
}
