/*
 * Tells the page about documents and files that tools have produced. Each tool result passes
 * through onResult, which sends a document with the details the result carries, and looks up
 * listed files on disk first. Paths of Word files are remembered on the way, so
 * announceMarkdownCopies has to be called after the results have come in and the copies are
 * written.
 */
import { stat } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import type { BaseTool } from '../../tools/registry/BaseTool'
import type { ToolArgs, ToolResult } from '../../tools/registry/types'
import type { Task } from '../task/Task'

/** Notifies the page of documents and images as soon as the task's tools have created them. */
export class ArtifactEvents {
  /**
   * A set, so a document written several times has its copy announced once per call. Nothing is
   * removed, so a second call announces the copies again.
   */
  private readonly wordFiles = new Set<string>()

  constructor(
    private readonly task: Pick<Task, 'stream' | 'page'>,
    private readonly conversationId = '',
  ) {}

  /** Called with each complete tool result. */
  onResult(tool: Pick<BaseTool, 'makesDocuments'>, _args: ToolArgs, result: ToolResult): void {
    const { isSilent } = this.task.stream
    // Only an explicit false counts as failure; a result without a success field goes through.
    // When the stream is silent, Word files are not remembered either.
    if (isSilent || !tool.makesDocuments || typeof result === 'string' || result.success === false) return
    if (result.path) this.announceDocument(result.path, result)
    // Not awaited, so these messages may arrive in any order, also after onResult has returned.
    if (Array.isArray(result.files))
      for (const path of result.files.filter((file) => typeof file === 'string')) void this.announceFile(path)
  }

  /** Announces the Markdown copies of Word files, which are written after the files themselves. */
  async announceMarkdownCopies(): Promise<void> {
    for (const path of this.wordFiles) await this.announceFile(path.replace(/\.docx$/i, '.md'))
  }

  /**
   * Works from the result alone, without checking the disk: a missing name comes from the path,
   * and a missing size is sent as 0.
   */
  private announceDocument(path: string, { filename, size, htmlContent }: Exclude<ToolResult, string>): void {
    const name = typeof filename === 'string' ? filename : basename(path)
    const html = typeof htmlContent === 'string' ? htmlContent : ''
    const bytes = typeof size === 'number' ? size : 0
    const { conversationId } = this
    this.task.page?.send('artifact', 'onGenerated', {
      name,
      path,
      type: typeOf(path),
      html,
      size: bytes,
      conversationId,
    })
    if (typeOf(path) !== 'docx') return
    this.wordFiles.add(path)
    const title = name.replace(/\.docx$/i, '')
    this.task.page?.send('docx', 'onPreviewUpdate', {
      title,
      html,
      docxPath: path,
      size: bytes,
      source: 'agent',
    })
  }

  private async announceFile(path: string): Promise<void> {
    // A failed lookup becomes undefined, which drops the file quietly. An empty file has size 0
    // and is still announced.
    const size = await stat(path).then(
      (file) => file.size,
      () => undefined,
    )
    if (size === undefined) return
    const { conversationId } = this
    this.task.page?.send('artifact', 'onGenerated', {
      name: basename(path),
      path,
      type: typeOf(path),
      html: '',
      size,
      conversationId,
    })
  }
}

function typeOf(path: string): string {
  // A.DOCX gives docx, and a name without an extension gives file.
  return extname(path).slice(1).toLowerCase() || 'file'
}
