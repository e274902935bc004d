/*
 * Covers how changes are grouped by file and which created files remain after undoing.
 */
import { expect, it } from 'vitest'
import type { TaskFileChange } from '../../../../stores/tasks/agentTask'
import { remainingFiles, mergeFileChangesByPath } from './mergeFileChangesByPath'

/**
 * The backup id doubles as the time of the change, since sorting reads the number at its start.
 */
const change = (filePath: string, backupId: string, more: Partial<TaskFileChange> = {}): TaskFileChange => ({
  ...{ filePath, backupId, toolName: 'file-write', toolCallId: backupId, isNewFile: false, resolved: false },
  ...{ diff: { original: '', modified: '' }, backupCount: 1, taskBackupCount: 1, historyBackupCount: 0 },
  ...more,
})

it('merges all changes of a file into one that starts with the first', () => {
  const merged = mergeFileChangesByPath([
    change('C:/shop/a.ts', '3', { backupCount: 2 }),
    change('C:/shop/b.ts', '2'),
    change('C:\\shop\\a.ts', '1', { isNewFile: true }), // reported late
    change('/tmp/x', '4', { isNewFile: true }),
    change('/tmp/x', '5', { isDeletedFile: true }),
  ])
  // Both spellings of `a.ts` form one group. Sorted by id, `1` comes first and gives the backup id
  // and `isNewFile`, while `3` comes last and gives the path. `/tmp/x` was created and deleted
  // again, so it must be missing.
  expect(merged).toMatchObject([
    { filePath: 'C:/shop/a.ts', backupId: '1', isNewFile: true, taskBackupCount: 2, backupCount: 2 },
    { filePath: 'C:/shop/b.ts', backupId: '2', taskBackupCount: 1 },
  ])
})

it('leaves out files whose changes were all undone', () => {
  const files = ['a', 'b', 'c'].map((path) => ({
    path,
    name: path,
    type: 'ts',
    changeType: 'added' as const,
  }))
  // `a` has no open change left and goes. `b` still has one and stays, as does `c`, for which no
  // change was recorded.
  const fileChanges = [
    change('a', '1', { resolved: true }),
    change('b', '2', { resolved: true }),
    change('b', '3'),
  ]
  expect(remainingFiles({ files, fileChanges }).map(({ path }) => path)).toEqual(['b', 'c'])
})
