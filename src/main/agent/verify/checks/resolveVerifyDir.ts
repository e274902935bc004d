import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { sourcesChangedBy } from './changedSources'
import { isProject, nearestFolder } from './places'

/** The project that the task has worked on last, else the workspace. */
export function resolveVerifyDir(records: readonly ToolExecutionRecord[], workspace: string): string {
  for (const record of records.toReversed()) {
    const changed = sourcesChangedBy(record)
    const places = changed.length > 0 && record.finalCwd ? [...changed, record.finalCwd] : changed
    for (const place of places.slice(0, mostPlaces)) {
      const project = nearestFolder(place, workspace, isProject)
      if (project) return project
    }
  }
  return workspace
}

/** Of a command that changed thousands of files the first ones tell enough. */
const mostPlaces = 20
