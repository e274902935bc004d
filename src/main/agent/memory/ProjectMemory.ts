import { existsSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { isRecord } from '../../../shared/record'
import type { RecentWorkspace, Workspace } from '../../../shared/hostApi/workspace'
import { isFolder } from '../../base/files/fileEntry'
import { isNamedInside } from '../../base/files/paths'
import { literalPattern } from '../../base/text/literalPattern'
import { canBeWorkspace } from '../../workspace/folders/pathRules'
import { projectRootOf } from '../../workspace/locate/projectRootOf'
import { MemoryList } from './MemoryList'

interface ProjectRecord extends Workspace {
  /** The user whose task worked there; undefined in records of earlier versions. */
  userId?: string
  /** An ISO time. */
  lastUsedAt: string
}

/**
 * Stores the folders that tasks have worked in or that the user has opened. They are offered when a task needs a
 * folder.
 */
export class ProjectMemory {
  /** Ordered by last use, the latest last. */
  private readonly projects: MemoryList<ProjectRecord>

  constructor(file?: string) {
    this.projects = new MemoryList(
      { name: 'projects.json', read: readProject, failure: '[ProjectMemory] 写入项目记忆失败:', limit: 20 },
      file,
    )
  }

  /** Stores the project folder of the first path that exists. Paths may be files or folders. */
  async record(userId: string | undefined, places: (string | undefined)[]): Promise<void> {
    const path = projectAt(places.flatMap((place) => place || []))
    if (!path) return
    const record = { name: basename(path), path, lastUsedAt: new Date().toISOString(), userId }
    const isSame = (project: ProjectRecord) => project.path === path && belongsTo(project, userId)
    await this.projects.change((known) => [...known.filter((project) => !isSame(project)), record])
  }

  forgetUser(userId: string): Promise<void> {
    return this.projects.forgetUser(userId)
  }

  /** Returns the user's folders that still exist, merged with those that the window has `opened`, the latest first. */
  async latestFolders(userId: string, opened: RecentWorkspace[] = []): Promise<Workspace[]> {
    const own = (await this.projects.all()).filter((project) => belongsTo(project, userId))
    const worked = own.map(({ name, path, lastUsedAt }) => ({
      name,
      path,
      time: Date.parse(lastUsedAt) || 0,
    }))
    const latest = [...worked, ...opened].toSorted((a, b) => b.time - a.time)
    const folders = new Map<string, Workspace>()
    for (const { name, path } of latest)
      if (!folders.has(path) && isFolder(path)) folders.set(path, { name, path })
    return [...folders.values()]
  }

  /** Tells the model where the projects lie that a goal names, if they aren't in the workspace. */
  async projectsNamedIn(goal: string, { userId = '', workspacePath }: ProjectPlace): Promise<string> {
    const isNamed = (name: string) =>
      new RegExp(String.raw`(?<![\w./\\-])${literalPattern(name)}(?![\w-]|\.\w)`, 'i').test(goal)
    const isHere = ({ name, path }: Workspace) =>
      workspacePath !== '' && (isNamedInside(path, workspacePath) || existsSync(join(workspacePath, name)))
    const projects = (await this.latestFolders(userId)).filter(
      (project) => isNamed(project.name) && !isHere(project),
    )
    return projects.map(({ name, path }) => `用户的项目 ${name} 在 ${path}`).join('\n')
  }
}

interface ProjectPlace {
  userId?: string
  workspacePath: string
}

const belongsTo = (project: ProjectRecord, user = '') => (project.userId ?? user) === user

export const projectMemory = new ProjectMemory()

function projectAt(places: string[]): string | undefined {
  const paths = places.map((place) => resolve(place))
  // A task can have written thousands of files, most of them in the same folders.
  for (const folder of new Set(paths.map((path) => (isFolder(path) ? path : dirname(path))))) {
    const project = projectRootOf(folder)
    if (isFolder(project) && canBeWorkspace(project)) return project
  }
  return undefined
}

function readProject(stored: unknown): ProjectRecord | undefined {
  if (!isRecord(stored) || typeof stored.path !== 'string' || !stored.path) return undefined
  const { path, name, lastUsedAt, userId } = stored
  return {
    ...(typeof userId === 'string' && { userId }),
    name: typeof name === 'string' && name ? name : basename(path),
    path,
    lastUsedAt: typeof lastUsedAt === 'string' ? lastUsedAt : '',
  }
}
