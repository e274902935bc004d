import type { GitFile } from '../../../../shared/hostApi/git'
import { parentOf, pathIn } from '../../../fileTypes/paths'

export interface ChangeList {
  id: 'conflicts' | 'staged' | 'changes' | 'untracked'
  files: GitFile[]
}

/** Groups the files for display. A partly staged file is listed as staged. Empty groups are left out. */
export function changeLists(files: GitFile[]): ChangeList[] {
  const listOf = (file: GitFile) => {
    if (isConflicted(file)) return 'conflicts'
    return file.index === '?' ? 'untracked' : file.index === ' ' ? 'changes' : 'staged'
  }
  return (['conflicts', 'staged', 'changes', 'untracked'] as const)
    .map((id) => ({ id, files: files.filter((file) => listOf(file) === id) }))
    .filter(({ files }) => files.length > 0)
}

/** Returns whether both sides of a merge have changed the file and the user must resolve the conflict. */
export const isConflicted = ({ index, working_dir }: GitFile): boolean => /U|AA|DD/.test(index + working_dir)

/** Returns the letter for the kind of change; "U" stands for conflicts and untracked files. */
export function letterOf(file: GitFile): string {
  if (isConflicted(file) || file.index === '?') return 'U'
  return file.index === ' ' ? file.working_dir : file.index
}

/**
 * Returns the actions for a file. "more" stages the rest of a
 * partly staged file; "settle" marks a conflict as resolved.
 */
export function actionsFor(file: GitFile): FileAction[] {
  if (isConflicted(file)) return ['settle']
  if (file.index === '?') return ['stage']
  if (file.index === ' ') return ['discard', 'stage']
  return file.working_dir === ' ' ? ['unstage'] : ['unstage', 'more']
}

export type FileAction = 'stage' | 'unstage' | 'discard' | 'settle' | 'more'

/** Returns a file's absolute path. Git's paths are relative to the folder and may start with "..". */
export const fullPath = (folder: string, path: string): string =>
  path.split('/').reduce((at, name) => (name === '..' ? parentOf(at) : pathIn(at, name)), folder)
