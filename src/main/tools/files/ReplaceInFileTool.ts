/*
 * Replaces a passage in an existing file, found by its exact text or by the name of a symbol.
 * `validate` demands one of the two, then `run` takes one of two ways: text files go through
 * `changeFile`, and office documents through `changeBytes` and `editDocument`. In both, the new
 * content is computed inside a callback from what the file holds at that moment.
 */
import type { JsonSchema, ToolContext, ToolDisplay } from '../registry/types'
import { FILE_PATH, FileTool } from './FileTool'
import { missingFileError } from './missingFileError'
import { rejectOmission } from '../edits/omissions'
import { replaceSymbol } from './replaceSymbol'
import { replaceText } from '../edits/replaceText'
import { editDocument, isEditableDocument } from '../documents/edit/editDocument'
import { changeBytes, changeFile } from '../../workspace/history/changeFile'

type Args = {
  oldString?: string
  symbol?: string
  newString: string
  replaceAll?: boolean
}

export class ReplaceInFileTool extends FileTool<Args> {
  /**
   * Typed as string, because the literal type would keep `CodeEditTool` from overriding it with
   * another name.
   */
  readonly name: string = 'replace-in-file'
  readonly description =
    '把文件中的一段原文替换为新内容。oldString 必须与文件内容逐字一致（含缩进）且只出现一次；要全部替换时设 replaceAll。替换整个函数、类或方法时，可用 symbol 写出名称来代替 oldString。也能修改 Word 和 PowerPoint 中的文字（按 file-read 显示的写）和 Excel 单元格（oldString 写地址，如 预算!C2），其余内容和版式不变。'
  readonly securityLevel = 'medium'
  override readonly display: ToolDisplay = { icon: 'SquarePen', label: '修改' }
  override readonly needsFreshRead = true
  protected readonly use = 'write'
  /**
   * With this, a path outside the workspace that doesn't exist is reported as missing instead of
   * leading to a question about its folder.
   */
  protected override readonly needsFile = true
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      filePath: FILE_PATH,
      oldString: { type: 'string', description: '要替换的原文' },
      symbol: {
        type: 'string',
        description: '函数、类或方法的名称（不带类名）；newString 是它的完整新代码',
      },
      newString: { type: 'string', minLength: 0, description: '空文本表示删除' },
      replaceAll: { type: 'boolean' },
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
    // An empty `oldString` or `symbol` counts as missing. An error from the base class is returned
    // first.
    if (!validation.valid || oldString || symbol) return validation
    return {
      valid: false as const,
      error: '缺少参数：请用 oldString 写出要替换的原文，或用 symbol 写出函数、类或方法的名称',
    }
  }

  /**
   * For these files `execute` in the base class skips its checks of text format and size.
   */
  protected override changesDocument(path: string): boolean {
    return isEditableDocument(path)
  }

  protected run(path: string, args: Args, context: ToolContext) {
    if (this.changesDocument(path)) return this.changeDocument(path, args, context)
    return changeFile(path, context, async (before) => {
      if (before === undefined) throw await missingFileError(path, context, this.services.search)
      const { oldString = '', symbol, newString, replaceAll = false } = args
      // If both are given, `oldString` wins and `symbol` is ignored. `replaceAll` has no effect on
      // a symbol.
      const changed =
        symbol && !oldString
          ? await replaceSymbol({ path, text: before, symbol, newString }, this.services.languageServers)
          : replaceText(before, oldString, newString, replaceAll)
      rejectOmission(changed.text, before)
      return changed
    })
  }

  private changeDocument(path: string, args: Args, context: ToolContext) {
    const { oldString = '', newString, replaceAll = false } = args
    // `validate` also accepts a call with just a symbol, so the missing text has to be caught
    // here.
    if (!oldString) throw new Error('Office 文件里没有函数和类：请用 oldString 写出要替换的原文')
    return changeBytes(path, context, async (bytes) => {
      if (!bytes) throw await missingFileError(path, context, this.services.search)
      const replacement = { oldString, newString, replaceAll }
      // The general word for a user stands in when there is no `userName` service or it returns no
      // name.
      const author = (await this.services.userName?.()) || '用户'
      const document = { path, bytes, replacement, author }
      const { bytes: edited, ...answer } = await editDocument(document, context.signal)
      return { bytes: Buffer.from(edited), answer }
    })
  }
}

/** The same tool under a second name. It is disabled, so that it isn't offered to the model. */
export class CodeEditTool extends ReplaceInFileTool {
  override readonly name = 'code-edit'
  override readonly enabled = false
}
