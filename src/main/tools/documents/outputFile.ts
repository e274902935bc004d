import { join, resolve } from 'node:path'
import { getDefaultWorkspacePath } from '../../system/defaultWorkspace'
import { intentToFilename } from '../../text/intentToFilename'
import type { ResolveOutputDir } from '../../workspace/outputFolder'
import type { ToolContext } from '../framework/types'

export interface DocumentServices {
  resolveOutputDir: ResolveOutputDir
}

export interface DocumentName {
  filename?: string
  title: string
  /** The name where the title gives none. */
  fallback: string
}

/** Chinese characters take three bytes, and file systems allow 255 for a name. */
const longestName = 80

/** Finds where a tool writes its document; taken once for each tool, at start-up. */
export function createOutputPlace({ resolveOutputDir }: DocumentServices) {
  const fallbackDir = join(getDefaultWorkspacePath(), '.quorvel-output')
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
  const wanted = asName(filename.trim().replace(/\.(?:docx|pptx|xlsx|md)$/i, ''))
  return wanted || asName(intentToFilename(title, fallback)) || fallback
}

function asName(text: string): string {
  const name = text
    // oxlint-disable-next-line no-control-regex -- file systems refuse them
    .replace(/[\\/:*?"<>|\u0000-\u001f]/g, '_')
    .slice(0, longestName)
    .replace(/^[\s.]+|[\s.\uD800-\uDBFF]+$/g, '')
  return /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i.test(name) ? `_${name}` : name
}
