/*
 * Finds files by name below a folder and returns their paths, with a sign when the list isn't
 * complete. The base class resolves the path, which is the current directory if none is given, and
 * `run` hands the matching itself to the shared search service.
 */
import { join } from 'node:path'
import type { JsonSchema, ToolContext, ToolDisplay } from '../registry/types'
import { FileTool, IGNORE_GLOBS } from './FileTool'
import { requireFolder } from './requireFolder'
import { listedPath } from '../../workspace/folders/pathRules'

const MAX_FILES = 200

type Args = {
  pattern: string
  ignore_globs?: string[]
}

export class FileSearchTool extends FileTool<Args> {
  readonly name = 'file-search'
  readonly description =
    '按文件名查找文件，不区分大小写。不含通配符时匹配名称的任意部分，含 / 时匹配相对路径。'
  readonly securityLevel = 'low'
  override readonly display: ToolDisplay = { icon: 'Search', label: '查找文件' }
  protected readonly use = 'read'
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      pattern: { type: 'string', description: '如 config、*.ts、src/**/index.*' },
      path: { type: 'string', description: '默认当前目录' },
      ignore_globs: IGNORE_GLOBS,
    },
    required: ['pattern'],
  }

  protected async run(path: string, args: Args, context: ToolContext) {
    await requireFolder(path, context)
    const { total, hits, incomplete } = await this.services.search.search(
      { folder: path, audience: 'tools', exclude: args.ignore_globs, name: args.pattern, limit: MAX_FILES },
      { signal: context.signal },
    )
    // `total` can exceed the hits because of the limit: 350 matches with 200 hits give `truncated`
    // true, while exactly 200 of 200 give false, unless the search reports itself as incomplete.
    return {
      total,
      truncated: incomplete !== undefined || total > hits.length,
      incomplete,
      files: hits.map((hit) => listedPath(join(path, hit.path), context)),
    }
  }
}
