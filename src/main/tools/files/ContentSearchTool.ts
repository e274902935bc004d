/*
 * Searches for a pattern line by line in a folder, a text file or a readable document such as a
 * PDF. Folders and text files go through the shared search service, while a document named
 * directly is converted to text and searched here. Both ways return a total, a `truncated` flag
 * and matches written as file, line number and text.
 */
import { stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { isReadableDocument } from '../../../shared/isReadableDocument'
import { documentBytes, readDocumentBytes } from '../../base/documents/readDocument'
import { ignoreMissing } from '../../base/files/fileEntry'
import type { JsonSchema, ToolContext, ToolDisplay } from '../registry/types'
import { FileTool, IGNORE_GLOBS } from './FileTool'
import { audiences, excerptOf } from '../../workspace/search/audiences'
import { someOf } from '../../workspace/search/FolderSearch'
import { LinePattern } from '../../workspace/search/LinePattern'
import { toolPattern } from '../../workspace/search/searchPattern'
import { requireFolder } from './requireFolder'
import { listedPath } from '../../workspace/folders/pathRules'

const MAX_MATCHES = 200

type Args = {
  pattern: string
  glob?: string
  caseSensitive?: boolean
  ignore_globs?: string[]
}

export class ContentSearchTool extends FileTool<Args> {
  readonly name = 'content-search'
  readonly description =
    '逐行搜索文件内容，返回「文件:行号: 内容」。跳过 node_modules、.git、dist 等目录和超过 1 MB 的文件。'
  readonly securityLevel = 'low'
  override readonly display: ToolDisplay = { icon: 'Search', label: '搜索' }
  protected readonly use = 'read'
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      pattern: { type: 'string', description: '正则表达式' },
      path: { type: 'string', description: '目录或文件，默认当前目录' },
      glob: { type: 'string', description: '只搜索这些文件，如 *.{ts,tsx}' },
      caseSensitive: { type: 'boolean', description: '默认 false' },
      ignore_globs: IGNORE_GLOBS,
    },
    required: ['pattern'],
    examples: [{ pattern: 'function\\s+login', path: 'src', glob: '*.ts' }],
  }

  protected async run(path: string, args: Args, context: ToolContext) {
    const line = toolPattern(args.pattern, args.caseSensitive ?? false)
    const found = await stat(path).catch(ignoreMissing)
    const file = found?.isFile() ? found : undefined
    // This has to come before the size check, because the limit for text files doesn't apply to
    // documents.
    if (file && isReadableDocument(path)) return searchDocument(path, line, context)
    // Without a regular file, the path has to be a folder. Only text files reach the size check
    // below.
    if (!file) await requireFolder(path, context)
    else if (file.size > audiences.tools.maxFileBytes)
      throw new Error(`文件超过 1 MB，content-search 不搜索它：${path}\n请用 shell-exec 执行 grep`)
    // The search service works on folders, so a single file is searched as its parent folder
    // limited to one name: `/p/src/a.ts` becomes the folder `/p/src` with the file `a.ts`. Paths
    // of hits are relative to that folder and are joined with it again below.
    const folder = file ? dirname(path) : path
    const { total, hits, incomplete, documents } = await this.services.search.search(
      {
        folder,
        audience: 'tools',
        include: args.glob ? [args.glob] : undefined,
        exclude: args.ignore_globs,
        line,
        limit: MAX_MATCHES,
      },
      { files: file ? [basename(path)] : undefined, signal: context.signal },
    )
    // The total can exceed the hits that are returned: 350 matches with 200 hits give `truncated`.
    // A search that stopped early sets it too, even if the numbers agree. Documents passed over in
    // a folder are named, so that the caller can search them one by one.
    return {
      total,
      truncated: incomplete !== undefined || total > hits.length,
      incomplete,
      ...(documents.length > 0 && {
        notSearched: `${documents.length} 个 Office 或 PDF 文件，逐个写在 path 里才会搜索：${someOf(documents)}`,
      }),
      matches: hits.map((hit) => `${listedPath(join(folder, hit.path), context)}:${hit.line}: ${hit.text}`),
    }
  }
}

/** The lines are those that file-read shows. */
async function searchDocument(path: string, line: RegExp, context: ToolContext) {
  const text = await readDocumentBytes(path, await documentBytes(path, context.checkPlace))
  const found = new LinePattern(line).findIn(text, MAX_MATCHES, true)
  // No result from `findIn` counts as zero matches, not as an error.
  const { total = 0, matches = [], isPartial = false } = found ?? {}
  const name = listedPath(path, context)
  // `excerptOf` supplies the bounds for `slice`, so a match shows an excerpt of its line under the
  // same settings that limit file sizes for tools.
  return {
    total,
    truncated: isPartial || total > matches.length,
    matches: matches.map(
      (match) => `${name}:${match.line}: ${match.text.slice(...excerptOf(match, audiences.tools))}`,
    ),
  }
}
