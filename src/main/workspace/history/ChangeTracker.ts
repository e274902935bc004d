import { messageOf } from '../../../shared/result'
import type { Change } from '../snapshots/snapshot'
import type { SnapshotStore } from '../snapshots/SnapshotStore'
import { getBackupService } from './FileBackupService'

/** Whose command it is, and where it may write. */
interface Place {
  taskId: string
  workspace: string
  folders: string[]
  /** The files and folders that the command names: of a very large folder only these are kept. */
  named: string[]
}

export interface TrackedChange {
  path: string
  kind: Change['kind']
  /** Absent where nothing could be kept: then it can't be undone. */
  backupId?: string
}

export interface TrackedChanges {
  changes: TrackedChange[]
  /** For the user: why some changes may not be undone. */
  problems: string[]
}

/** Index files are written safely, which takes a moment each. */
const atOnce = 8
const mostChanges = 2000

/** Takes what commands, code and foreign tools change into the history, as if a tool had written it. */
export class ChangeTracker {
  constructor(private readonly snapshots: SnapshotStore) {}

  /** The first look at a folder takes a while: begun early, no command waits for it. */
  prepare(folders: string[]): void {
    void this.snapshots.take(folders)
  }

  /** Whether all that lies in these folders now can be brought back. */
  async keeps(folders: string[]): Promise<boolean> {
    return (await this.snapshots.take(folders)).isWhole
  }

  /** To be called before the command; what it answers, after it. */
  async begin({ taskId, workspace, folders, named }: Place): Promise<() => Promise<TrackedChanges>> {
    const begun = Date.now()
    const snapshot = await this.snapshots.take(folders, { onlyPaths: named })
    return async () => {
      const found = await this.snapshots.changesSince(snapshot).catch((error: unknown) => {
        snapshot.problems.push(`无法查看命令改动了什么：${messageOf(error)}`)
        return []
      })
      const problems = [...snapshot.problems]
      if (found.length > mostChanges)
        problems.push(`命令改动了 ${found.length} 个文件，其中 ${mostChanges} 个可以单独撤销`)
      // No text names such a file, so nobody could choose it.
      const unnamed = found.filter(({ path }) => typeof path !== 'string').length
      if (unnamed > 0) problems.push(`有 ${unnamed} 个文件的名称无法识别，改动不能撤销`)
      const rest = found.slice(0, mostChanges).toReversed()
      const changes: TrackedChange[] = []
      const record = async () => {
        for (let change = rest.pop(); change; change = rest.pop()) {
          const { path, kind, before, after } = change
          if (typeof path !== 'string') continue
          const isKept = kind === 'added' || before !== undefined
          if (!isKept) {
            changes.push({ path, kind })
            continue
          }
          const backupId = await getBackupService().record({ path, before, after, taskId, workspace, begun })
          if (backupId) changes.push({ path, kind, backupId })
        }
      }
      await Promise.all(Array.from({ length: atOnce }, record)).catch((error: unknown) => {
        problems.push(`有改动没能记下，无法撤销：${messageOf(error)}`)
      })
      return { changes: changes.toSorted((a, b) => (a.path < b.path ? -1 : 1)), problems }
    }
  }
}
