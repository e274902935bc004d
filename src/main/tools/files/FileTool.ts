import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { BackupDiff } from '../../../shared/agent/work'
import { ignoreMissing } from '../../base/files/fileEntry'
import { BaseTool, NO_EFFECTS } from '../registry/BaseTool'
import type { CallEffects, JsonSchema, ToolArgs, ToolContext, ToolResultRecord } from '../registry/types'
import type { FolderAccess } from '../../workspace/folders/folderAccess'
import {
  isInRecord,
  listedPath,
  OutsidePathError,
  type PathUse,
  resolveToolPath,
  workspaceOf,
} from '../../workspace/folders/pathRules'
import { projectFileFor } from '../../workspace/locate/projectFileFor'
import type { FolderSearch } from '../../workspace/search/FolderSearch'
import type { LanguageServers } from './languageServers'
import { requireTextFormat } from './requireTextFormat'

export const FILE_PATH: JsonSchema = { type: 'string' }

/** The argument of the search tools for files to skip. */
export const IGNORE_GLOBS: JsonSchema = {
  type: 'array',
  items: { type: 'string' },
  description: '要忽略的通配模式，如 "*.min.js"、"docs/**"',
}

/** Larger files would block the main process while they are changed. */
const MAX_CHANGED_BYTES = 5_000_000

export interface FileToolServices {
  access: FolderAccess
  search: FolderSearch
  languageServers?: LanguageServers
  /** Returns the name of the signed-in user, for changes that show who made them. */
  userName?(): Promise<string | undefined>
}

type FileArgs = { path?: string; filePath?: string }

const effectKinds = { read: 'reads', write: 'writes', delete: 'deletes' } as const

/**
 * The fields that a file tool returns in addition to `success` and `path`. They have to be short, because results are
 * truncated for the model and the page.
 */
type FileToolResult = Record<string, unknown> & { backupId?: string; isUnchanged?: true }

/**
 * Base class of tools that work on one file or folder, given as `path` or `filePath`. `run` gets its absolute path
 * once access is granted.
 */
export abstract class FileTool<Args extends object> extends BaseTool {
  protected abstract readonly use: PathUse
  /** Whether a tool that writes never creates its file. */
  protected readonly needsFile: boolean = false

  constructor(protected readonly services: FileToolServices) {
    super()
  }

  protected abstract run(path: string, args: Args, context: ToolContext): Promise<FileToolResult>

  /** Whether the tool edits the file as an office document instead of plain text. */
  protected changesDocument(_path: string): boolean {
    return false
  }

  override effects(args: FileArgs, context: ToolContext): CallEffects {
    try {
      const path = this.pathOf(args, context)
      if (isInRecord(path, context)) return NO_EFFECTS // it isn't a file of the user
      return { ...NO_EFFECTS, [effectKinds[this.use]]: [path] }
    } catch {
      return NO_EFFECTS // the call will fail with an error for this path
    }
  }

  override async previewOf(args: ToolArgs, context: ToolContext): Promise<BackupDiff | undefined> {
    if (this.use !== 'write') return undefined
    let diff: BackupDiff | undefined
    const onPreview = (found: BackupDiff) => void (diff = found)
    await this.execute(args as Args, { ...context, onPreview }).catch(() => {}) // errors are reported by the actual call
    return diff
  }

  async execute(args: Args & FileArgs, context: ToolContext = {}): Promise<ToolResultRecord> {
    const path = await this.checkedPath(args, context)
    const run = async () => {
      if (this.use === 'write' && !this.changesDocument(path)) {
        requireTextFormat(path)
        await requireChangeableSize(path)
      }
      // A running program may replace a folder by a link after the path was checked.
      const checkPlace = (place: string) => void resolveToolPath(place, context, this.use)
      return this.run(path, args, { ...context, checkPlace })
    }
    const { backupId, isUnchanged, ...answer } = await this.services.access(
      { path, use: this.use, asked: context.askedFolders },
      run,
    )
    return {
      ...{ success: true, path },
      ...(backupId && { _backupId: backupId }),
      ...answer,
      ...(isUnchanged && { _isUnchanged: true, note: '内容和原来相同，文件没有变化' }),
    }
  }

  /** The user isn't asked for the folder of a path outside that doesn't exist and that the call wouldn't create. */
  private async checkedPath(args: FileArgs, context: ToolContext): Promise<string> {
    try {
      return this.pathOf(args, context)
    } catch (error) {
      const mayCreate = this.use === 'write' && !this.needsFile
      if (!(error instanceof OutsidePathError) || mayCreate || existsSync(error.path)) throw error
      const meant = await projectFileFor(error.path, workspaceOf(context))
      const advice = meant ? `。工作区里对应的文件是 ${listedPath(meant, context)}` : ''
      throw new Error(`路径不存在：${error.path}${advice}`, { cause: error })
    }
  }

  /** Returns the absolute path from the arguments. Throws if the call may not access it. */
  protected pathOf({ path, filePath }: FileArgs, context: ToolContext): string {
    return resolveToolPath(path ?? filePath ?? '.', context, this.use)
  }
}

async function requireChangeableSize(path: string): Promise<void> {
  const size = (await stat(path).catch(ignoreMissing))?.size ?? 0
  if (size > MAX_CHANGED_BYTES)
    throw new Error(
      `文件过大（${Math.round(size / 1e6)} MB），文件工具不修改它：${path}\n请用 shell-exec 处理`,
    )
}
