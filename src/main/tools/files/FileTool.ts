import { stat } from 'node:fs/promises'
import type { BackupDiff } from '../../../shared/agent/work'
import { ignoreMissing } from '../../base/files/fileEntry'
import { BaseTool, NO_EFFECTS } from '../registry/BaseTool'
import type { CallEffects, JsonSchema, ToolArgs, ToolContext, ToolResultRecord } from '../registry/types'
import type { FolderAccess } from '../../workspace/folders/folderAccess'
import { resolveToolPath, type PathUse } from '../../workspace/folders/pathRules'
import type { FolderSearch } from '../../workspace/search/FolderSearch'
import type { LanguageServers } from './languageServers'
import { requireTextFormat } from './requireTextFormat'

export const FILE_PATH: JsonSchema = {
  type: 'string',
  description: '绝对路径，或相对当前目录的路径',
}

/** How the tools that look through folders offer it. */
export const IGNORE_GLOBS: JsonSchema = {
  type: 'array',
  items: { type: 'string' },
  description: '要忽略的通配模式，如 "*.min.js"、"docs/**"',
}

/** Everything else would stand still while a bigger file is changed. */
const MAX_CHANGED_BYTES = 5_000_000

interface FileToolServices {
  access: FolderAccess
  search: FolderSearch
  languageServers?: LanguageServers
}

type FileArgs = { path?: string; filePath?: string }

const effectOf = { read: 'reads', write: 'writes', delete: 'deletes' } as const

/** What a file tool answers beside `success` and `path`: short, since neither model nor page gets much of it. */
type Answer = Record<string, unknown> & { backupId?: string }

/** A tool whose `path` or `filePath` names one file or folder: it gets that as an absolute path that it may use. */
export abstract class FileTool<Args extends object> extends BaseTool {
  protected abstract readonly use: PathUse

  constructor(protected readonly services: FileToolServices) {
    super()
  }

  protected abstract run(path: string, args: Args, context: ToolContext): Promise<Answer>

  /** Whether the tool changes an office file as such, and not as plain text. */
  protected changesDocument(_path: string): boolean {
    return false
  }

  override effects(args: FileArgs, context: ToolContext): CallEffects {
    try {
      return { ...NO_EFFECTS, [effectOf[this.use]]: [this.pathOf(args, context)] }
    } catch {
      return NO_EFFECTS // the tool will refuse the path
    }
  }

  override async previewOf(args: ToolArgs, context: ToolContext): Promise<BackupDiff | undefined> {
    if (this.use !== 'write') return undefined
    let diff: BackupDiff | undefined
    const onPreview = (found: BackupDiff) => void (diff = found)
    await this.execute(args as Args, { ...context, onPreview }).catch(() => {}) // the call itself will say why
    return diff
  }

  async execute(args: Args & FileArgs, context: ToolContext = {}): Promise<ToolResultRecord> {
    const path = this.pathOf(args, context)
    const run = async () => {
      if (this.use === 'write' && !this.changesDocument(path)) {
        requireTextFormat(path)
        await requireSmall(path)
      }
      return this.run(path, args, context)
    }
    const { backupId, ...answer } = await this.services.access(
      { path, use: this.use, asked: context.askedFolders },
      run,
    )
    return { success: true, path, ...(backupId && { _backupId: backupId }), ...answer }
  }

  /** Throws the refusal when the call may not use it. */
  protected pathOf({ path, filePath }: FileArgs, context: ToolContext): string {
    return resolveToolPath(path ?? filePath ?? '.', context, this.use)
  }
}

async function requireSmall(path: string): Promise<void> {
  const size = (await stat(path).catch(ignoreMissing))?.size ?? 0
  if (size > MAX_CHANGED_BYTES)
    throw new Error(
      `文件过大（${Math.round(size / 1e6)} MB），文件工具不修改它：${path}\n请用 shell-exec 处理`,
    )
}
