import { resolve } from 'node:path'
import { getDefaultWorkspacePath } from '../../system/defaultWorkspace'
import { toFileName } from '../../text/fileName'
import { intentToFilename } from '../../text/intentToFilename'
import { outputFolderOf, type ResolveOutputDir } from '../../workspace/outputFolder'
import type { ToolContext } from '../framework/types'

export interface DocumentServices {
  resolveOutputDir: ResolveOutputDir
}

interface DocumentName {
  filename?: string
  title: string
  /** The name where the title gives none. */
  fallback: string
}

/** Finds where a tool writes its document; taken once for each tool, at start-up. */
export function createOutputPlace({ resolveOutputDir }: DocumentServices) {
  const fallbackDir = outputFolderOf(getDefaultWorkspacePath())
  return async (context: ToolContext, name: DocumentName) => {
    const { dir, reason } = await resolveOutputDir(context, {
      fallbackDir,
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
