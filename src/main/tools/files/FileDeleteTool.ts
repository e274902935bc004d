/*
 * Deletes one file and decides beforehand whether the user has to agree. `consentFor` returns
 * nothing for files that the task created or that look temporary, and a request for all others.
 * `run` does the deletion and doesn't ask again, so the decision rests on `consentFor` alone.
 */
import { tmpdir } from 'node:os'
import { relative } from 'node:path'
import { entryAt } from '../../base/files/fileEntry'
import { entryPathOf, isNamedInside, realPathOf } from '../../base/files/paths'
import { workspaceOf } from '../../workspace/folders/pathRules'
import { deleteFile } from '../../workspace/history/changeFile'
import { keptCopiesNote } from '../../workspace/history/keptCopiesNote'
import { consentToDelete, nameInFolder } from '../registry/consentToDelete'
import { createdByTask } from '../registry/createdByTask'
import type { ConsentRequest, JsonSchema, ToolContext, ToolDisplay } from '../registry/types'
import { FILE_PATH, FileTool } from './FileTool'

export class FileDeleteTool extends FileTool<object> {
  readonly name = 'file-delete'
  readonly description = '删除一个文件（可撤销）。不能删除目录；对链接只删除链接本身。'
  readonly securityLevel = 'high'
  override readonly display: ToolDisplay = { icon: 'Trash2', label: '删除' }
  protected readonly use = 'delete'
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: { path: FILE_PATH },
    required: ['path'],
    examples: [{ path: 'src/old.ts' }],
  }

  /** Asks for consent before deleting a file that neither the task has created nor is temporary. */
  override consentFor(args: { path?: string }, context: ToolContext): ConsentRequest | undefined {
    const path = this.resolveDeletedPath(args, context)
    // Only the path within the workspace counts, because the workspace itself can be in a temporary folder.
    const workspace = realPathOf(workspaceOf(context))
    // With the workspace `/tmp/w`, the file `/tmp/w/src/a.ts` is judged as `src/a.ts` and needs
    // consent, while `/tmp/x.txt` lies outside, keeps its full path and counts as temporary.
    const place = isNamedInside(workspace, path) ? relative(workspace, path) : path
    const found = entryAt(path)
    // Without an entry at the path, nothing can show that the task created it, so the check goes
    // on to the name.
    if (found && createdByTask(context)(path, found)) return undefined
    if (isTemporaryPath(place)) return undefined
    return { ...consentToDelete([{ path, name: nameInFolder(path, workspace) }]), subject: path }
  }

  protected async run(path: string, _args: object, context: ToolContext) {
    // The size has to be read before the deletion, because there is no entry afterwards. A missing
    // one counts as 0.
    const note = keptCopiesNote(entryAt(path)?.size ?? 0)
    return { ...(await deleteFile(path, context)), ...(note && { note }) }
  }

  /** Returns the path with links resolved, or the argument itself if the tool will reject it. */
  private resolveDeletedPath(args: { path?: string }, context: ToolContext): string {
    try {
      return entryPathOf(this.pathOf(args, context))
    } catch {
      // An error here would prevent the consent decision, so the raw argument is used, or an empty
      // string without one.
      return String(args.path ?? '')
    }
  }
}

function isTemporaryPath(path: string): boolean {
  const name = path.toLowerCase()
  // The slash after the temporary folder keeps `/tmpfiles/a` from matching `/tmp`. Folder names
  // have to match a whole part of the path: `coverage/a.html` counts as temporary,
  // `coverage-notes/a.html` doesn't.
  return (
    name.startsWith(`${tmpdir().toLowerCase()}/`) ||
    /(?:\.(?:tmp|temp|part|swp)|~)$/.test(name) ||
    /(?:^|[\\/])(?:\.tmp|\.cache|tmp|__pycache__|\.agent-tmp|coverage|node_modules[\\/]\.cache)(?:[\\/]|$)/.test(
      name,
    )
  )
}
