/*
 * Follows a task's tools from two sides: step events announce a file as generating before it
 * exists, and tool results report it as done. Office documents and generated images are sent to
 * the page as artifacts with their details. Paths of Word files are remembered on the way, so that
 * `announceMarkdownCopies` can report the copies later; it has to be called after those have been
 * written.
 */
import { stat } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import type { AgentEvent, FileProgress } from '../../../shared/agent/events'
import type { ToolArgs, ToolResult } from '../../tools/registry/types'
import type { Task } from '../task/Task'

const writingTools = new Set([
  'file-write',
  'file-append',
  'code-edit',
  'code-insert',
  'replace-in-file',
  'write-to-file',
])
const officeTools = new Set(['docx-generate', 'pptx-generate', 'xlsx-generate'])

/** Tells the page of the files that a task's tools write, as they come into being. */
export class ArtifactNews {
  /**
   * A set, so a document generated twice under the same path has its copy announced once per call.
   */
  private readonly wordFiles = new Set<string>()

  constructor(
    private readonly task: Pick<Task, 'stream' | 'page'>,
    private readonly conversationId = '',
  ) {
    task.stream.onEvent((event) => this.announceStart(event))
  }

  /** Takes each tool's uncut result. */
  onResult(name: string, args: ToolArgs, result: ToolResult): void {
    // Only an explicit `false` counts as failed; a result without `success` is still announced.
    if (this.task.stream.isSilent || typeof result === 'string' || result.success === false) return
    if (writingTools.has(name) && result.path) this.tellProgress(result.path, 'done')
    if (officeTools.has(name) && result.path) this.announceDocument(result.path, result)
    if (name === 'image-gen' && Array.isArray(result.files))
      for (const path of result.files.filter((file) => typeof file === 'string')) void this.announceFile(path)
  }

  /** A Word file's text lies beside it as Markdown, written after the file itself. */
  async announceMarkdownCopies(): Promise<void> {
    // `report.docx` leads to `report.md`. A copy that doesn't exist is skipped by `announceFile`.
    for (const path of this.wordFiles) await this.announceFile(path.replace(/\.docx$/i, '.md'))
  }

  private announceStart(event: AgentEvent): void {
    if (event.type !== 'step' || event.data.type !== 'tool_call') return
    const { toolName = '', args = {} } = event.data.metadata
    // Tools name their target either `path` or `filePath`. Arguments are unchecked here, hence the
    // test for a string below.
    const path = args.path ?? args.filePath
    if (writingTools.has(toolName) && typeof path === 'string') this.tellProgress(path, 'generating')
  }

  private tellProgress(path: string, status: FileProgress['status']): void {
    const file = { name: basename(path), type: typeOf(path), status }
    // The full path is sent only with `done`. While the file is being written, the page gets just
    // its name and type.
    this.task.stream.emitFileProgress([status === 'done' ? { ...file, path } : file])
  }

  private announceDocument(path: string, { filename, size, htmlContent }: Exclude<ToolResult, string>): void {
    // Result fields have no reliable type, so each falls back: the name to the last part of the
    // path, the HTML to an empty text, the size to 0.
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
    // Other office formats end here; only Word files get a preview and a remembered path.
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
    const size = await stat(path).then(
      (file) => file.size,
      () => undefined,
    )
    // Compared with undefined, not tested for truth, so an empty file of size 0 is still
    // announced.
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
  // `Report.DOCX` gives `docx`; `Makefile` and `.env` have no extension and give `file`.
  return extname(path).slice(1).toLowerCase() || 'file'
}
