import type { RecentWorkspace, Workspace } from '../../../shared/hostApi/workspace'
import { projectMemory } from './ProjectMemory'

/** Folders that the user opened or that tasks worked in, each once, the latest first. */
export async function latestFolders(opened: RecentWorkspace[]): Promise<Workspace[]> {
  const projects = await projectMemory.getRecentProjects(20)
  const worked = projects.map(({ name, path, lastUsedAt }) => ({
    name,
    path,
    time: Date.parse(lastUsedAt) || 0,
  }))
  // The name that a goal gave its project says more than that of the folder.
  const known = [...worked, ...opened.filter(({ path }) => !worked.some((project) => project.path === path))]
  return known.toSorted((a, b) => b.time - a.time).map(({ name, path }) => ({ name, path }))
}
