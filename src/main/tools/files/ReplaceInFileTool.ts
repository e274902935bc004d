import type { JsonSchema, ToolContext, ToolDisplay } from '../registry/types'
import { FILE_PATH, FileTool } from './FileTool'
import { missingFileError } from './missingFileError'
import { refuseOmission } from './edits/omissions'
import { replaceSymbol } from './edits/replaceSymbol'
import { replaceText } from './edits/replaceText'
import { changeFile } from '../../workspace/history/changeFile'

type Args = {
  oldString?: string
  symbol?: string
  newString: string
  replaceAll?: boolean
}

export class ReplaceInFileTool extends FileTool<Args> {
  readonly name: string = 'replace-in-file'
  readonly description =
    '把文件中的一段原文替换为新内容。oldString 必须与文件内容逐字一致（含缩进）且只出现一次；要替换所有出现处请设 replaceAll。替换整个函数、类或方法时，可用 symbol 写出它的名称，不必抄写原文。'
  readonly securityLevel = 'medium'
  override readonly display: ToolDisplay = { icon: 'SquarePen', label: '修改' }
  override readonly needsFreshRead = true
  protected readonly use = 'write'
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      filePath: FILE_PATH,
      oldString: { type: 'string', description: '要替换的原文；用 symbol 时不传' },
      symbol: {
        type: 'string',
        description:
          '代替 oldString：要整个替换的函数、类或方法的名称（不带类名），newString 则是它的完整新代码',
      },
      newString: { type: 'string', minLength: 0, description: '替换后的内容；空文本表示删除该片段' },
      replaceAll: { type: 'boolean', description: '是否替换所有出现处，默认 false' },
    },
    required: ['filePath', 'newString'],
    examples: [
      { filePath: 'src/foo.ts', oldString: 'const x = 1;', newString: 'const x = 2;' },
      { filePath: 'src/foo.ts', symbol: 'load', newString: 'async load() {\n  return read()\n}' },
    ],
  }

  override validate(args: unknown) {
    const validation = super.validate(args)
    const { oldString, symbol } = args as Partial<Args>
    if (!validation.valid || oldString || symbol) return validation
    return {
      valid: false as const,
      error: '缺少参数：请用 oldString 写出要替换的原文，或用 symbol 写出函数、类或方法的名称',
    }
  }

  protected run(path: string, args: Args, context: ToolContext) {
    return changeFile(path, context, async (before) => {
      if (before === undefined) throw await missingFileError(path, context, this.services.search)
      const { oldString = '', symbol, newString, replaceAll = false } = args
      const changed =
        symbol && !oldString
          ? await replaceSymbol({ path, text: before, symbol, newString }, this.services.languageServers)
          : replaceText(before, oldString, newString, replaceAll)
      refuseOmission(changed.text, before)
      return changed
    })
  }
}

/** The same under the name that the prompts call switched off. */
export class CodeEditTool extends ReplaceInFileTool {
  override readonly name = 'code-edit'
  override readonly enabled = false
}
