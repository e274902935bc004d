import { relative } from 'node:path'
import { isNamedInside } from '../../base/files/paths'

/** Lists files in one line, those in the workspace by their relative paths. */
export function nameFiles(paths: readonly string[], workspacePath: string, limit: number): string {
  const isInside = (path: string) => workspacePath !== '' && isNamedInside(workspacePath, path)
  const names = paths.slice(0, limit).map((path) => (isInside(path) ? relative(workspacePath, path) : path))
  return names.join('、') + (paths.length > limit ? ` 等 ${paths.length} 个` : '')
}
