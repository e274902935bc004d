/*
 * Writes the whole content of a file, for two tools that differ mainly in whether they may create
 * it. `WholeFileTool` holds the shared steps: `changeFile` calls its `edit` function with the old
 * text, and `edit` either throws or returns the new text.
 */
import type { JsonSchema, ToolContext, ToolDisplay } from '../registry/types'
import { rejectOmission } from '../edits/omissions'
import { FILE_PATH, FileTool } from './FileTool'
import { lineEndOf, withLineEnds } from '../../workspace/files/lines'
import { changeFile } from '../../workspace/history/changeFile'

const CONTENT: JsonSchema = {
  type: 'string',
  minLength: 0,
  description: '完整的内容，不能省略任何部分',
}

abstract class WholeFileTool extends FileTool<{ content: string }> {
  readonly securityLevel = 'medium'
  override readonly display: ToolDisplay = { icon: 'SquarePen', label: '写入' }
  override readonly replacesFiles = true
  protected readonly use = 'write'
  protected readonly canCreateFiles: boolean = true

  protected run(path: string, { content }: { content: string }, context: ToolContext) {
    const edit = (before: string | undefined) => {
      // `before` is undefined only for a file that doesn't exist. An existing empty file gives an
      // empty string and can be overwritten by both tools.
      if (before === undefined && !this.canCreateFiles)
        throw new Error(`文件不存在：${path}\n新建文件请用 file-write`)
      // This has to come before the return, since throwing here keeps `edit` from handing over any
      // text to write.
      rejectOmission(content, before ?? '')
      return { text: withExistingLineEnds(before, content), created: before === undefined }
    }
    return changeFile(path, context, edit, { isWhole: true })
  }
}

export class FileWriteTool extends WholeFileTool {
  readonly name = 'file-write'
  readonly description = '新建文件（连同上级目录），或整体覆盖已有的文件。'
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      path: FILE_PATH,
      content: CONTENT,
    },
    required: ['path', 'content'],
  }
}

export class WriteToFileTool extends WholeFileTool {
  readonly name = 'write-to-file'
  override readonly isOptIn = true
  override readonly needsFreshRead = true
  protected override readonly canCreateFiles = false
  readonly description = '用完整内容覆盖一个已读取过的文件。'
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      filePath: FILE_PATH,
      content: CONTENT,
    },
    required: ['filePath', 'content'],
    examples: [{ filePath: 'src/foo.ts', content: '完整文件内容' }],
  }
}

/**
 * Converts the new content to the line endings of the existing file, unless the content has Windows line endings
 * itself.
 */
function withExistingLineEnds(old: string | undefined, content: string): string {
  // An old text `a\r\nb` turns new content `x\ny` into `x\r\ny`. A new or empty file has no line
  // endings to keep, so its content stays as given.
  return old && lineEndOf(old) === '\r\n' && !content.includes('\r\n')
    ? withLineEnds(content, '\r\n')
    : content
}
