/*
 * Lists the entries of a folder, by default only its direct ones. `run` first makes sure that the
 * path is a folder, then has `listFolder` collect the entries within the limits and writes their
 * paths as the context shows them.
 */
import { anyGlob } from '../../base/text/glob'
import type { JsonSchema, ToolContext, ToolDisplay } from '../registry/types'
import { FileTool, IGNORE_GLOBS } from './FileTool'
import { listFolder } from '../../workspace/files/listFolder'
import { requireFolder } from './requireFolder'
import { listedPath } from '../../workspace/folders/pathRules'

const MAX_ENTRIES = 500
const DEFAULT_DEPTH = 3

type Args = {
  recursive?: boolean
  depth?: number
  ignore_globs?: string[]
}

export class FileListTool extends FileTool<Args> {
  readonly name = 'file-list'
  readonly description = '列出目录的内容（子目录以 / 结尾）。递归时跳过 node_modules、.git、dist 等。'
  readonly securityLevel = 'low'
  override readonly display: ToolDisplay = { icon: 'Folder', label: '查看文件夹' }
  protected readonly use = 'read'
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      path: { type: 'string', description: '默认当前目录' },
      recursive: { type: 'boolean' },
      depth: {
        type: 'number',
        description: `递归的层数，默认 ${DEFAULT_DEPTH}`,
      },
      ignore_globs: IGNORE_GLOBS,
    },
  }

  protected async run(path: string, args: Args, context: ToolContext) {
    await requireFolder(path, context)
    // `depth` counts only together with `recursive`. A depth of 0 or less is raised to 1, and a
    // recursive call without one uses 3.
    const { total, entries } = await listFolder({
      folder: path,
      depth: args.recursive ? Math.max(1, args.depth ?? DEFAULT_DEPTH) : 1,
      limit: MAX_ENTRIES,
      ignored: anyGlob(args.ignore_globs),
      signal: context.signal,
    })
    const prefix = listedPath(path, context)
    // The total tells how many entries there are beyond the limit of 500. Entries are relative to
    // the listed folder, so `a.ts` in `src` becomes `src/a.ts`, while the current folder needs no
    // prefix.
    return {
      total,
      truncated: total > entries.length,
      entries: prefix === '.' ? entries : entries.map((entry) => `${prefix}/${entry}`),
    }
  }
}
