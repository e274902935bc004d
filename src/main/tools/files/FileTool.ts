import { BaseTool } from '../registry/BaseTool'
import type { JsonSchema, ToolContext, ToolResultRecord } from '../registry/types'
import type { FolderAccess } from '../../workspace/folders/folderAccess'
import type { FolderSearch } from '../../workspace/search/FolderSearch'
import { resolveToolPath, type PathUse } from '../../workspace/folders/pathRules'

export const FILE_PATH: JsonSchema = {
  type: 'string',
  description: '文件路径（绝对路径，或相对当前目录的路径）',
}

/** How the tools that look through folders offer it. */
export const IGNORE_GLOBS: JsonSchema = {
  type: 'array',
  items: { type: 'string' },
  description: '要忽略的文件或目录的通配模式，如 ["*.min.js", "docs/**"]',
}

interface FileToolServices {
  access: FolderAccess
  search: FolderSearch
}

/** A tool whose `path` or `filePath` names one file or folder: it gets that as an absolute path that it may use. */
export abstract class FileTool<Args extends object> extends BaseTool {
  protected abstract readonly use: PathUse

  constructor(protected readonly services: FileToolServices) {
    super()
  }

  protected abstract run(path: string, args: Args, context: ToolContext): Promise<ToolResultRecord>

  async execute(args: Args & { path?: string; filePath?: string }, context: ToolContext = {}) {
    const path = resolveToolPath(args.path ?? args.filePath ?? '.', context, this.use)
    return this.services.access({ path, use: this.use, taskId: context.taskId }, () =>
      this.run(path, args, context),
    )
  }
}
