/*
 * Applies a unified diff to the text of an existing file. `run` hands `changeFile` a callback that
 * gets the text before the change and returns what `applyPatch` makes of it.
 */
import type { JsonSchema, ToolContext, ToolDisplay } from '../registry/types'
import { FILE_PATH, FileTool } from './FileTool'
import { applyPatch } from '../edits/applyPatch'
import { changeFile } from '../../workspace/history/changeFile'

export class ApplyPatchTool extends FileTool<{ patch: string }> {
  readonly name = 'apply-patch'
  readonly description =
    '把 unified diff 应用到一个已有文件，适合一次修改多处。有一段不符合文件内容时，整个补丁都不生效。'
  readonly securityLevel = 'medium'
  override readonly isOptIn = true
  override readonly display: ToolDisplay = { icon: 'SquarePen', label: '修改' }
  protected readonly use = 'write'
  /**
   * The example's header `-1,3 +1,3` fits its body: two context lines and one removed line make
   * three old lines, and two context lines and one added line make three new ones.
   */
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      filePath: FILE_PATH,
      patch: { type: 'string', description: '含 @@ 段和上下文行' },
    },
    required: ['filePath', 'patch'],
    examples: [
      {
        filePath: 'src/foo.ts',
        patch: '@@ -1,3 +1,3 @@\n const a = 1\n-const x = 1\n+const x = 2\n const b = 2\n',
      },
    ],
  }

  protected run(path: string, { patch }: { patch: string }, context: ToolContext) {
    return changeFile(path, context, (before) => {
      // Only `undefined` means that there is no file. An empty file arrives as an empty string and
      // goes on to `applyPatch`.
      if (before === undefined) throw new Error(`文件不存在：${path}\n新建文件请用 file-write`)
      return applyPatch(before, patch)
    })
  }
}
