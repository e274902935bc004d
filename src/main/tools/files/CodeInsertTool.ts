/*
 * Inserts whole lines before a numbered line of an existing file. The callback given to
 * `changeFile` splits the old text, checks the number against it, adds the new lines and joins
 * them all again.
 */
import type { JsonSchema, ToolContext, ToolDisplay } from '../registry/types'
import { FILE_PATH, FileTool } from './FileTool'
import { joinLines, lineEndOf, withLineEnds } from '../../workspace/files/lines'
import { splitLines } from '../../../shared/text/splitLines'
import { missingFileError } from './missingFileError'
import { changeFile } from '../../workspace/history/changeFile'

type Args = {
  line: number
  content: string
}

export class CodeInsertTool extends FileTool<Args> {
  readonly name = 'code-insert'
  readonly description = '在指定行之前插入整行内容。'
  readonly securityLevel = 'medium'
  override readonly display: ToolDisplay = { icon: 'SquarePen', label: '修改' }
  /**
   * A line number carries no old text to compare with, so after another edit it could point to a
   * different place without an error.
   */
  override readonly needsFreshRead = true
  override readonly isOptIn = true
  protected readonly use = 'write'
  protected override readonly needsFile = true
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      path: FILE_PATH,
      line: { type: 'integer', description: '从 1 开始；总行数 + 1 表示末尾' },
      content: { type: 'string' },
    },
    required: ['path', 'line', 'content'],
    examples: [{ path: 'src/foo.ts', line: 1, content: "import { bar } from './bar'" }],
  }

  protected run(path: string, { line, content }: Args, context: ToolContext) {
    return changeFile(path, context, async (before) => {
      if (before === undefined) throw await missingFileError(path, context, this.services.search)
      const lines = splitLines(before)
      // One past the last line is allowed and appends: a file with 3 lines accepts 1 to 4.
      if (line < 1 || line > lines.length + 1)
        throw new Error(`line 超出范围：文件共 ${lines.length} 行，可用 1 到 ${lines.length + 1}`)
      const lineEnd = lineEndOf(before)
      lines.splice(line - 1, 0, ...splitLines(withLineEnds(content, lineEnd)))
      // This is read from the old text, so the inserted content has no say in it. An empty file
      // counts as ending with a line end.
      const endsWithLineEnd = before === '' || before.endsWith('\n')
      return { text: joinLines(lines, lineEnd, endsWithLineEnd), line }
    })
  }
}
