import type { GitFile } from '../../../../shared/hostApi/git'
import { parentOf, pathIn } from '../../../fileTypes/paths'

export interface ChangeList {
  id: 'conflicts' | 'staged' | 'changes' | 'untracked'
  files: GitFile[]
}

/** Each file is in one list: what is staged in part, with that. Empty ones are left out. */
export function changeLists(files: GitFile[]): ChangeList[] {
  const listOf = (file: GitFile) => {
    if (isConflicted(file)) return 'conflicts'
    return file.index === '?' ? 'untracked' : file.index === ' ' ? 'changes' : 'staged'
  }
  return (['conflicts', 'staged', 'changes', 'untracked'] as const)
    .map((id) => ({ id, files: files.filter((file) => listOf(file) === id) }))
    .filter(({ files }) => files.length > 0)
}

/** Both sides have changed it, and git leaves it to the user. */
export const isConflicted = ({ index, working_dir }: GitFile): boolean => /U|AA|DD/.test(index + working_dir)

/** The letter of a kind of change; "U" also stands for files that git doesn't know. */
export function letterOf(file: GitFile): string {
  if (isConflicted(file) || file.index === '?') return 'U'
  return file.index === ' ' ? file.working_dir : file.index
}

/** What can be done with a file: "more" stages the rest of one that is staged in part. */
export function actionsFor(file: GitFile): FileAction[] {
  if (isConflicted(file)) return ['settle']
  if (file.index === '?') return ['stage']
  if (file.index === ' ') return ['discard', 'stage']
  return file.working_dir === ' ' ? ['unstage'] : ['unstage', 'more']
}

export type FileAction = 'stage' | 'unstage' | 'discard' | 'settle' | 'more'

/** git names a file by the way from the folder, which may lead out of it. */
export const fullPath = (folder: string, path: string): string =>
  path.split('/').reduce((at, name) => (name === '..' ? parentOf(at) : pathIn(at, name)), folder)
