import { resolve } from 'node:path'
import { getDefaultWorkspacePath } from '../../workspace/folders/defaultWorkspace'
import { toFileName } from '../../../shared/text/fileName'
import { intentToFilename } from './intentToFilename'
import { outputFolderOf, type ResolveOutputDir } from '../../workspace/folders/outputFolder'
import { BaseTool, NO_EFFECTS } from '../registry/BaseTool'
import type { ToolContext } from '../registry/types'

interface DocumentName {
  filename?: string
  title: string
  /** The name where the title gives none. */
  fallback: string
}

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

  /** The file's path without extension, and why it isn't in the usual folder. */
  protected async findPlace(context: ToolContext, name: DocumentName) {
    const { dir, reason } = await this.resolveOutputDir(context, {
      fallbackDir: this.fallbackDir,
      taskId: context.taskId,
      useTaskSubDir: true,
    })
    return { base: resolve(dir, documentName(name)), reason }
  }
}

/** The file's name without extension, good on every system. */
export function documentName({ filename = '', title, fallback }: DocumentName): string {
  const wanted = toFileName(filename.trim().replace(/\.(?:docx|pptx|xlsx|md)$/i, ''))
  return wanted || toFileName(intentToFilename(title, fallback)) || fallback
}
