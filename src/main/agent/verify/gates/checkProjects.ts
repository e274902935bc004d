/*
 * Splits a task's changes by project, runs the gates on each project and folds the outcomes into
 * one set of gates. projectsOf copies the shared parts once per project, with that project's
 * folder and changed sources. checkProjects awaits one GateRun after another, and mergeResults
 * then joins, gate by gate, the results of the projects that have that gate.
 */
import { basename, relative } from 'node:path'
import type { GateResult } from '../../../../shared/agent/work'
import { sourcesChangedBy } from '../project/changedSources'
import { projectsChangedBy } from '../project/resolveVerifyDir'
import { type GateParts, GateRun, type Gates, type ProjectParts } from './GateRun'

const maxProjects = 5

/** Returns the projects that the task has changed, the latest first, or the folder itself if there is none. */
export function projectsOf(parts: GateParts): ProjectParts[] {
  const { toolExecutions: records, workspacePath } = parts.state
  const projects = projectsChangedBy(records, workspacePath)
  // Without a project the folder of the parts stays, and the changed sources of all records count
  // as its own.
  if (projects.size === 0) return [{ ...parts, changed: unique(records.flatMap(sourcesChangedBy)) }]
  return [...projects].map(([folder, changed]) => ({ ...parts, folder, changed: unique(changed) }))
}

/** Runs the checks of each project and merges the results. The task is blocked if one project fails. */
export async function checkProjects(projects: ProjectParts[]): Promise<Gates> {
  const results: [string, Gates][] = []
  const nameOf = ({ folder, state }: ProjectParts) =>
    relative(state.workspacePath, folder) || basename(folder)
  for (const project of projects.slice(0, maxProjects))
    results.push([nameOf(project), await new GateRun(project).results()])
  const [only] = results
  // A single project keeps its results untouched, without a name before each detail.
  if (results.length === 1) return only![1]
  const keys = unique(results.flatMap(([, gates]) => Object.keys(gates)))
  const gates = Object.fromEntries(
    keys.map((key) => [
      key,
      mergeResults(results.flatMap(([name, gates]) => (gates[key] ? [[name, gates[key]]] : []))),
    ]),
  )
  // With seven projects the last two end up here. They don't fail the task, but the entry is
  // marked as unchecked so that it can't count as a passed check.
  const others = projects.slice(maxProjects).map(nameOf)
  if (others.length > 0)
    gates.others = { ok: true, detail: '', note: `没有验证：${others.join('、')}`, isUnchecked: true }
  return gates
}

function mergeResults(results: [string, GateResult][]): GateResult {
  const failed = results.filter(([, { ok }]) => !ok)
  // As soon as one project fails, the details of those that passed are dropped; notes are still
  // kept from both.
  const described = (failed.length > 0 ? failed : results).filter(([, { detail }]) => detail)
  const notes = results.flatMap(([name, { note }]) => (note ? [`${name}：${note}`] : []))
  const calls = results.flatMap(([, { calls }]) => calls ?? [])
  // One failure that isn't minor makes the merged failure count in full. isOld builds on this, so
  // a merged failure is old only if it is minor too.
  const isMinor = failed.length > 0 && failed.every(([, { isMinor }]) => isMinor)
  const isOld = isMinor && failed.every(([, { isOld }]) => isOld)
  return {
    ok: failed.length === 0,
    detail: described.map(([name, { detail }]) => `${name}：${detail}`).join('\n\n'),
    ...(notes.length > 0 && { note: notes.join('；') }),
    ...(calls.length > 0 && { calls: Math.max(...calls) }),
    ...(isMinor && { isMinor }),
    ...(isOld && { isOld }),
    ...(results.some(([, { isUnchecked }]) => isUnchecked) && { isUnchecked: true }),
    projects: results.map(([, result]) => result),
  }
}

function unique<Item>(items: Item[]): Item[] {
  return [...new Set(items)]
}
