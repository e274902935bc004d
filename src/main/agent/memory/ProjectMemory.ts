import { basename, dirname, join, resolve } from 'node:path'
import { isRecord } from '../../../shared/record'
import type { Workspace } from '../../../shared/hostApi/workspace'
import { isFolder } from '../../base/files/fileEntry'
import { homeFolder } from '../../base/program/appFolders'
import { mayBeWorkedIn } from '../../workspace/folders/pathRules'
import { projectRootOf } from '../../workspace/locate/projectRootOf'
import { MemoryList } from './MemoryList'
import { nameInGoal } from './nameInGoal'

interface ProjectRecord extends Workspace {
  /** The beginning of the goal that last touched it. */
  goal: string
  /** An ISO time. */
  lastUsedAt: string
  /** The workspace of that task. */
  workspacePath?: string
  /** Where that goal was said. */
  conversationId?: string
}

interface ProjectUse {
  goal: string
  workspacePath?: string
  conversationId?: string
  /** Folders and files in which the task really worked. */
  actualPaths?: string[]
}

/** The projects that tasks worked on or that the user opened: people come back to them without naming a folder. */
export class ProjectMemory {
  /** The latest last. */
  private readonly projects: MemoryList<ProjectRecord>

  constructor(file?: string) {
    this.projects = new MemoryList(
      { name: 'projects.json', read: readProject, failure: '[ProjectMemory] 写入项目记忆失败:', limit: 20 },
      file,
    )
  }

  recordProject(use: ProjectUse): Promise<void> {
    return this.record(use, nameInGoal(use.goal))
  }

  /** The user opened it by hand: it is called what its folder is called. */
  recordOpened({ path, name }: Workspace): Promise<void> {
    return this.record({ goal: `打开文件夹 ${name}`, workspacePath: path }, '')
  }

  /** Of a deleted conversation only the folders stay. */
  async forget(conversationId: string): Promise<void> {
    const isItsOwn = (project: ProjectRecord) => project.conversationId === conversationId
    const withoutWords = ({ path, lastUsedAt, workspacePath }: ProjectRecord): ProjectRecord => ({
      name: basename(path),
      path,
      goal: '',
      lastUsedAt,
      workspacePath,
    })
    await this.projects.change((known) =>
      known.some(isItsOwn)
        ? known.map((project) => (isItsOwn(project) ? withoutWords(project) : project))
        : known,
    )
  }

  private async record(
    { goal, workspacePath, conversationId, actualPaths = [] }: ProjectUse,
    named: string,
  ): Promise<void> {
    const places = [...actualPaths, workspacePath].filter((path): path is string => !!path)
    const folder = places.map(folderOf).find((path) => isFolder(path))
    if (!folder) return
    const path = (named && subfolderNamed(named, [folder, workspacePath])) || folder
    if (!mayBeWorkedIn(path)) return
    const name = named || basename(path)
    const record = { name, path, goal: goal.slice(0, 200), lastUsedAt: new Date().toISOString() }
    const isOther = (known: ProjectRecord) =>
      known.path !== path && (known.name !== name || (known.workspacePath ?? '') !== (workspacePath ?? ''))
    await this.projects.change((known) => [
      ...known.filter(isOther),
      { ...record, ...(workspacePath && { workspacePath }), ...(conversationId && { conversationId }) },
    ])
  }

  /** Those that still exist, the latest first; with a workspace, those that were used from there come before the rest. */
  async getRecentProjects(limit = 5, workspacePath?: string): Promise<ProjectRecord[]> {
    const known = (await this.projects.all()).filter(({ path }) => isFolder(path)).toReversed()
    const isFromHere = (project: ProjectRecord) =>
      workspacePath !== undefined && project.workspacePath === workspacePath
    return [...known.filter(isFromHere), ...known.filter((project) => !isFromHere(project))].slice(0, limit)
  }

  /** What a model is told of other projects; empty while it works in one of them. */
  async buildProjectContext(workspacePath: string | undefined, limit = 4): Promise<string> {
    const projects = await this.getRecentProjects(limit, workspacePath)
    if (projects.length === 0 || projects.some(({ path }) => path === workspacePath)) return ''
    const lines = projects.map(({ name, path, lastUsedAt, goal }) => {
      const date = lastUsedAt && `，最近 ${lastUsedAt.slice(0, 10)}`
      return `- ${name}（${path}${date}）：${goal.slice(0, 60)}`
    })
    return [
      '【最近处理过的项目（仅供定位参考，不是任务事实）】',
      ...lines,
      '',
      '【项目定位规则】',
      '- 用户明确提到项目名（如"运行 XXX 项目"）→ 先用 file-list/file-search 在桌面、家目录等位置搜索定位，不要直接套用上面的路径',
      projects.length === 1 ? onlyProject : severalProjects,
      '- 用户说"刚才那个/上次那个项目" → 可直接使用上面最近一条路径，但使用前先验证目录存在',
      '- 任何缓存路径使用前必须先确认目录存在，不存在则回退到搜索或询问',
    ].join('\n')
  }
}

export const projectMemory = new ProjectMemory()

const onlyProject =
  '- 用户说"运行/打开/完善这个项目"这类模糊说法，且最近只有这一个项目 → 直接以它为工作目录执行，不要询问，不要去找别的文件夹'
const severalProjects =
  '- 用户只说"运行项目/打开项目"等模糊说法且未指明哪个 → 优先使用最近一条路径并验证目录存在；无法确认时再列出候选询问用户，不要擅自猜测执行'

/** A name from a goal may be that of a folder inside these, or on the desktop. */
function subfolderNamed(name: string, folders: (string | undefined)[]): string | undefined {
  if (!/^[^/\\]+$/.test(name) || /^\.+$/.test(name)) return undefined
  return [...folders, join(homeFolder(), 'Desktop')]
    .filter((folder) => folder !== undefined && folder !== '' && folder !== homeFolder())
    .map((folder) => join(folder as string, name))
    .find((folder) => isFolder(folder))
}

function readProject(stored: unknown): ProjectRecord | undefined {
  if (!isRecord(stored) || typeof stored.path !== 'string' || typeof stored.name !== 'string')
    return undefined
  const textIn = (field: string) => (typeof stored[field] === 'string' ? stored[field] : '')
  if (!stored.path || !stored.name) return undefined
  return {
    ...(stored as unknown as ProjectRecord),
    goal: textIn('goal'),
    lastUsedAt: textIn('lastUsedAt'),
  }
}

/** The project of a file or folder in which a task has worked. */
function folderOf(path: string): string {
  const place = resolve(path)
  return projectRootOf(isFolder(place) ? place : dirname(place))
}
