import { basename, dirname, join, resolve } from 'node:path'
import { KeyedQueue } from '../../../shared/KeyedQueue'
import { toFileName } from '../../../shared/text/fileName'
import { entryAt } from '../../base/files/fileEntry'
import { freeName } from '../../base/files/freeName'
import { realPathOf } from '../../base/files/paths'
import { writeWholeAt } from '../../base/files/writeWhole'
import { getDefaultWorkspacePath } from '../../workspace/folders/defaultWorkspace'
import { notePath } from '../../workspace/folders/ownNotes'
import { outputFolderOf, type ResolveOutputDir } from '../../workspace/folders/outputFolder'
import { replaceBytes } from '../../workspace/history/changeFile'
import { BaseTool, NO_EFFECTS } from '../registry/BaseTool'
import type { ToolContext } from '../registry/types'

/** The arguments with which the model chooses a document's file name. */
export type FileNameArgs = {
  filename?: string
  replace?: boolean
}

type NewDocument = FileNameArgs & {
  title: string
  /** The file name to use if neither `filename` nor `title` gives one. */
  fallback: string
  /** The contents of the files to write, by extension. The document itself comes first. */
  files: Record<string, Buffer>
}

/** Saves one document at a time per folder, so that two documents can't choose the same free name. */
const saving = new KeyedQueue()

/** Base class of the tools that write an office file into the task's output folder. */
export abstract class DocumentTool extends BaseTool {
  readonly securityLevel = 'medium'
  override readonly makesDocuments = true
  private readonly fallbackDir = outputFolderOf(getDefaultWorkspacePath())

  constructor(private readonly resolveOutputDir: ResolveOutputDir) {
    super()
  }

  override effects() {
    return NO_EFFECTS
  }

  /** Saves a document under its own name. If that name is taken, uses a free one, unless `replace` is set. */
  protected async save(document: NewDocument, context: ToolContext) {
    const { dir, reason } = await this.resolveOutputDir(context, {
      fallbackDir: this.fallbackDir,
      taskId: folderToReplaceIn(document, context) ?? context.taskId,
      useTaskSubDir: true,
    })
    const saved = await saving.run(dir, () => saveIn(dir, document, context))
    return { ...saved, ...(reason && { note: reason }) }
  }
}

/**
 * Each task has its own folder. To replace a document that an earlier turn of the conversation has created, returns the
 * name of that turn's folder.
 */
function folderToReplaceIn(document: NewDocument, context: ToolContext): string | undefined {
  const { outputDir, taskId = '', knownFiles = [] } = context
  const fileName = documentName(document) + Object.keys(document.files)[0]
  if (!document.replace || !outputDir || entryAt(join(outputDir, taskId, fileName))) return undefined
  const folders = knownFiles.filter((path) => basename(path) === fileName && entryAt(path)).map(dirname)
  const folder = folders.findLast((path) => dirname(path) === outputDir)
  return folder && basename(folder)
}

async function saveIn(dir: string, document: NewDocument, context: ToolContext) {
  const { files, replace } = document
  const [ending, ...copies] = Object.keys(files)
  const isTaken = (name: string) => Object.keys(files).some((each) => entryAt(resolve(dir, name + each)))
  const wanted = documentName(document)
  const name = replace ? wanted : freeName(wanted, isTaken)
  const folder = realPathOf(dir) // before the check, so that a link that appears later leads nowhere
  for (const each of Object.keys(files)) notePath(dir, name + each) // throws if it is a link
  const write = async (ending: string) => {
    const path = resolve(dir, name + ending)
    const isReplaced = entryAt(path) !== undefined
    const place = join(folder, name + ending)
    if (isReplaced) return { path, isReplaced, backupId: await replaceBytes(place, files[ending]!, context) }
    await writeWholeAt(place, files[ending]!)
    return { path, isReplaced }
  }
  const { path, isReplaced, backupId } = await write(ending!)
  for (const copy of copies) await write(copy)
  const keptNote = `已有同名文件「${wanted}」，没有覆盖它，本文件存为「${name}」。若要替换它，请带 replace: true 重新生成`
  return {
    path,
    notes: name === wanted ? [] : [keptNote],
    lines: isReplaced ? ['已替换原来的同名文件，用户可以撤销'] : [],
    ...(backupId && { _backupId: backupId }),
  }
}

/** Returns a file name without extension that is valid on every system. */
export function documentName({
  filename = '',
  title,
  fallback,
}: Pick<NewDocument, 'filename' | 'title' | 'fallback'>): string {
  const given = toFileName(filename.trim().replace(/\.(?:docx|pptx|xlsx|md)$/i, ''))
  return given || toFileName(title.trim().split('\n', 1)[0]!) || fallback
}
