import { resolve } from 'node:path'
import { KeyedQueue } from '../../../shared/KeyedQueue'
import { toFileName } from '../../../shared/text/fileName'
import { entryAt } from '../../base/files/fileEntry'
import { freeName } from '../../base/files/freeName'
import { writeWhole } from '../../base/files/writeWhole'
import { getDefaultWorkspacePath } from '../../workspace/folders/defaultWorkspace'
import { outputFolderOf, type ResolveOutputDir } from '../../workspace/folders/outputFolder'
import { replaceBytes } from '../../workspace/history/changeFile'
import { BaseTool, NO_EFFECTS } from '../registry/BaseTool'
import type { ToolContext } from '../registry/types'

/** How the model names a document. */
export type Naming = {
  filename?: string
  replace?: boolean
}

type NewDocument = Naming & {
  title: string
  /** The name where the title gives none. */
  fallback: string
  /** What is written, by the endings of the files; the document itself comes first. */
  files: Record<string, Buffer>
}

/** Two documents that are made side by side must not choose the same free name. */
const saving = new KeyedQueue()

/** A tool that writes an office file where the task puts its finished files. */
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

  /** Writes a document under its own name, or under a free one: only where it is asked for does it replace another. */
  protected async save(document: NewDocument, context: ToolContext) {
    const { dir, reason } = await this.resolveOutputDir(context, {
      fallbackDir: this.fallbackDir,
      taskId: context.taskId,
      useTaskSubDir: true,
    })
    const saved = await saving.run(dir, () => saveIn(dir, document, context))
    return { ...saved, ...(reason && { note: reason }) }
  }
}

async function saveIn(dir: string, document: NewDocument, context: ToolContext) {
  const { files, replace } = document
  const endings = Object.keys(files)
  const isTaken = (name: string) => endings.some((ending) => entryAt(resolve(dir, name + ending)))
  const wanted = documentName(document)
  const name = replace ? wanted : freeName(wanted, isTaken)
  const [path, ...copies] = endings.map((ending) => resolve(dir, name + ending))
  const isReplaced = entryAt(path!) !== undefined
  const [bytes, ...copied] = Object.values(files)
  const backupId = isReplaced ? await replaceBytes(path!, bytes!, context) : undefined
  if (!isReplaced) await writeWhole(path!, bytes!)
  for (const [index, copy] of copies.entries()) await writeWhole(copy, copied[index]!)
  const notes =
    name === wanted
      ? []
      : [
          `已有同名文件「${wanted}」，没有覆盖它，本文件存为「${name}」。若要替换它，请带 replace: true 重新生成`,
        ]
  const lines = isReplaced ? ['已替换原来的同名文件，用户可以撤销'] : []
  return { path: path!, notes, lines, ...(backupId && { _backupId: backupId }) }
}

/** The file's name without extension, good on every system. */
export function documentName({
  filename = '',
  title,
  fallback,
}: Pick<NewDocument, 'filename' | 'title' | 'fallback'>): string {
  const given = toFileName(filename.trim().replace(/\.(?:docx|pptx|xlsx|md)$/i, ''))
  return given || toFileName(title.trim().split('\n', 1)[0]!) || fallback
}
