import type { JsonSchema, ToolContext, ToolDisplay } from '../registry/types'
import { FILE_PATH, FileTool } from './FileTool'
import { missingFileError } from './missingFileError'
import { replaceText } from './edits/replaceText'
import { changeFile } from '../../workspace/history/changeFile'

type Args = {
  oldString: string
  newString: string
  replaceAll?: boolean
}

export class ReplaceInFileTool extends FileTool<Args> {
  readonly name: string = 'replace-in-file'
  readonly description =
    '把文件中的一段原文替换为新内容。oldString 必须与文件内容逐字一致（含缩进）且只出现一次；要替换所有出现处请设 replaceAll。'
  readonly securityLevel = 'medium'
  override readonly display: ToolDisplay = { icon: 'SquarePen', label: '修改' }
  override readonly needsFreshRead = true
  protected readonly use = 'write'
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      filePath: FILE_PATH,
      oldString: { type: 'string', description: '要替换的原文' },
      newString: { type: 'string', minLength: 0, description: '替换后的内容；空文本表示删除该片段' },
      replaceAll: { type: 'boolean', description: '是否替换所有出现处，默认 false' },
    },
    required: ['filePath', 'oldString', 'newString'],
    examples: [{ filePath: 'src/foo.ts', oldString: 'const x = 1;', newString: 'const x = 2;' }],
  }

  protected run(path: string, args: Args, context: ToolContext) {
    return changeFile(path, context, async (before) => {
      if (before === undefined) throw await missingFileError(path, context, this.services.search)
      return replaceText(before, args.oldString, args.newString, args.replaceAll ?? false)
    })
  }
}

/** The same under the name that the prompts call switched off. */
export class CodeEditTool extends ReplaceInFileTool {
  override readonly name = 'code-edit'
  override readonly enabled = false
}
