/*
 * Reports the problems that language servers find in a file or folder. A file is checked with its
 * content on disk where a server supports that, and otherwise the problems known from the editor
 * are used. A folder gets only the editor's problems. `run` turns both into the same list of lines
 * and adds a note that tells how far the result can be relied on.
 */
import { stat } from 'node:fs/promises'
import type { Diagnostic } from 'vscode-languageserver-protocol'
import type { FileDiagnostics } from '../../../shared/hostApi/editor'
import { countDiagnostics, worstFirst } from '../../../shared/language/diagnostics'
import { fileUriForPath, pathFromFileUri } from '../../../shared/language/fileUri'
import { isInFolder } from '../../../shared/isInFolder'
import { ignoreMissing } from '../../base/files/fileEntry'
import { readText } from '../../workspace/files/readText'
import { listedPath } from '../../workspace/folders/pathRules'
import type { JsonSchema, ProjectToTrust, ToolContext, ToolDisplay } from '../registry/types'
import { FILE_PATH, FileTool } from './FileTool'
import { missingFileError } from './missingFileError'

const maxListed = 100
const notCheckedNote = '没有语言服务器检查过这里，不代表没有错误：请用 shell-exec 运行项目自己的检查'
const fromEditorNote = '这是文件在编辑器中打开时的问题，磁盘上的内容可能已经不同'
const syntaxOnlyNote = 'JavaScript 文件只查了语法，没有查名称和类型（除非项目开启了 checkJs）：请再运行它'

export class CodeLintTool extends FileTool<object> {
  readonly name = 'code-lint'
  readonly description =
    '用语言服务器检查一个代码文件，返回类型和语法错误。不传文件时，返回编辑器中打开过的文件的问题。'
  readonly securityLevel = 'low'
  override readonly display: ToolDisplay = { icon: 'Search', label: '检查' }
  protected readonly use = 'read'
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: { path: FILE_PATH },
    examples: [{ path: 'src/foo.ts' }],
  }

  override async projectToTrust(args: object, context: ToolContext): Promise<ProjectToTrust | undefined> {
    // The path comes from the tool's own effects, so the question of trust concerns the same path
    // that the tool declares to read. Without a folder to trust there is no request.
    const [path] = this.effects(args, context).reads
    const folder = path && (await this.services.languageServers?.folderToTrust(path))
    return folder ? { folder, purpose: '用语言服务器检查代码，这会运行它自带的程序' } : undefined
  }

  protected async run(path: string, _args: object, context: ToolContext) {
    const found = await stat(path).catch(ignoreMissing)
    if (!found) throw await missingFileError(path, context, this.services.search)
    // What isn't a regular file, such as a folder, is never sent to a language server for a check.
    const { files, note } = found.isFile()
      ? await this.check(path)
      : { files: this.problemsFromEditor(path), note: fromEditorNote }
    const lines = files.flatMap(({ uri, diagnostics }) => {
      const file = listedPath(pathFromFileUri(uri), context)
      return diagnostics.map((diagnostic) => `${file}:${lineOf(diagnostic)}`)
    })
    // An empty list has two meanings, which `checked` tells apart: a file that was checked without
    // findings still has an entry in `files`, while no entry at all means that nothing was
    // checked. The counts cover all diagnostics, even when only the first 100 are listed.
    return {
      checked: files.length > 0,
      note: files.length > 0 ? note : notCheckedNote,
      counts: countDiagnostics(files.flatMap(({ diagnostics }) => diagnostics)),
      diagnostics: lines.slice(0, maxListed),
    }
  }

  /**
   * Checks the file as saved on disk. If no language server supports that, returns the problems known from the
   * editor.
   */
  private async check(path: string): Promise<{ files: FileDiagnostics[]; note?: string }> {
    const { languageServers } = this.services
    const { content } = await readText(path)
    const diagnostics = await languageServers?.diagnoseFile(path, content)
    // An empty array is truthy and counts as a finished check. Only a missing result, also when
    // there are no language servers, leads to the editor's problems.
    if (!diagnostics)
      return { files: languageServers?.aggregateDiagnostics(path) ?? [], note: fromEditorNote }
    const files = [{ uri: fileUriForPath(path), diagnostics: worstFirst(diagnostics) }]
    return { files, note: /\.jsx?$/i.test(path) ? syntaxOnlyNote : undefined }
  }

  private problemsFromEditor(folder: string): FileDiagnostics[] {
    const files = this.services.languageServers?.aggregateDiagnostics() ?? []
    // The editor's problems are requested for all files and then limited to the folder.
    return files.filter(({ uri }) => isInFolder(pathFromFileUri(uri), folder))
  }
}

function lineOf({ range, message }: Diagnostic): string {
  // The message is either a plain string or an object with the text in `value`.
  const text = typeof message === 'string' ? message : message.value
  return `${range.start.line + 1}: ${text.replace(/\s*\n\s*/g, ' ')}`
}
