/*
 * Adds text to the end of a file, or creates the file with that text if there is none.
 */
import type { JsonSchema, ToolContext, ToolDisplay } from '../registry/types'
import { FILE_PATH, FileTool } from './FileTool'
import { lineEndOf, withLineEnds } from '../../workspace/files/lines'
import { changeFile } from '../../workspace/history/changeFile'

export class FileAppendTool extends FileTool<{ content: string }> {
  readonly name = 'file-append'
  readonly description = '在文件末尾追加内容；文件不存在时新建。'
  readonly securityLevel = 'medium'
  override readonly display: ToolDisplay = { icon: 'SquarePen', label: '追加' }
  protected readonly use = 'write'
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      path: FILE_PATH,
      content: { type: 'string', description: '原样追加：要另起一行时以换行开头' },
    },
    required: ['path', 'content'],
    examples: [{ path: 'docs/log.md', content: '\n## 新的一节\n' }],
  }

  protected run(path: string, { content }: { content: string }, context: ToolContext) {
    return changeFile(path, context, (before) => {
      // A new file has no line ends to follow, so the content is written as given.
      if (before === undefined) return { text: content, created: true }
      // The content takes over the file's line ends if it has any: `\nc` after `a\r\nb` is added
      // as `\r\nc`. No line break is put in between, so `b` added to `a` gives `ab`.
      const added = before.includes('\n') ? withLineEnds(content, lineEndOf(before)) : content
      return { text: before + added, created: false }
    })
  }
}
