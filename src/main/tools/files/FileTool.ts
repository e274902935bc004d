import { BaseTool, NO_EFFECTS } from '../registry/BaseTool'
import type { CallEffects, JsonSchema, ToolContext, ToolResultRecord } from '../registry/types'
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

type FileArgs = { path?: string; filePath?: string }

const effectOf = { read: 'reads', write: 'writes', delete: 'deletes' } as const

/** A tool whose `path` or `filePath` names one file or folder: it gets that as an absolute path that it may use. */
export abstract class FileTool<Args extends object> extends BaseTool {
  protected abstract readonly use: PathUse

  constructor(protected readonly services: FileToolServices) {
    super()
  }

  protected abstract run(path: string, args: Args, context: ToolContext): Promise<ToolResultRecord>

  override effects(args: FileArgs, context: ToolContext): CallEffects {
    try {
      return { ...NO_EFFECTS, [effectOf[this.use]]: [this.pathOf(args, context)] }
    } catch {
      return NO_EFFECTS // the tool will refuse the path
    }
  }

  async execute(args: Args & FileArgs, context: ToolContext = {}) {
    const path = this.pathOf(args, context)
    return this.services.access({ path, use: this.use, asked: context.askedFolders }, () =>
      this.run(path, args, context),
    )
  }

  /** Throws the refusal when the call may not use it. */
  protected pathOf({ path, filePath }: FileArgs, context: ToolContext): string {
    return resolveToolPath(path ?? filePath ?? '.', context, this.use)
  }
}
