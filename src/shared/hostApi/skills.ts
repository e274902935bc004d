import type { OperationResult } from '../result'

/** The agent's skills. `project` defaults to the folder that was opened last. */
export interface SkillsApi {
  /** Returns the skills of the project, of the user's library and of the program. The first one with a slug counts. */
  list(project?: string): Promise<OperationResult<SkillListEntry[]>>
  /** Copies a skill from the user's library into the project. */
  installToProject(slug: string, project?: string): Promise<OperationResult>
  /** Deletes a skill from the project, but not from the user's library. */
  uninstallFromProject(slug: string, project?: string): Promise<OperationResult>
  /**
   * Imports the skills of a repository, or the text of a SKILL.md, into the project, or into the user's library if
   * `project` is missing. Returns their names.
   */
  import(source: string, project?: string): Promise<OperationResult<string[]>>
  /** Sets whether the agent may choose the skills that came with the project on its own. */
  allowProject(isAllowed: boolean, project?: string): Promise<OperationResult>
  getMd(slug: string, project?: string): Promise<OperationResult<string>>
  getState(): Promise<OperationResult<SkillState>>
  setEnabled(slug: string, isEnabled: boolean): Promise<OperationResult<SkillState>>
  setAutoUse(isOn: boolean): Promise<OperationResult<SkillState>>
  /** Imports the settings that earlier versions kept in the page, unless the user has changed a setting since. */
  syncLegacyDisabled(ids: string[]): Promise<OperationResult<SkillState>>
}

/** The user's switches for skills. */
export interface SkillState {
  /** The slugs of skills that the agent must not use. */
  disabled: string[]
  /** The agent may choose skills on its own when they fit a task. */
  autoUse: boolean
  /** Settings were made by the user or imported from an earlier version. */
  initialized: boolean
}

/** Where a skill lies: in the project, in the user's library, or in the program's own folder. */
export type SkillSource = 'project' | 'global' | 'program'

export interface SkillListEntry {
  slug: string
  /** The path of its SKILL.md. */
  path: string
  name: string
  description: string
  version?: string
  source: SkillSource
  category: SkillCategory
  tags: string[]
  /** The total size of its files in bytes. */
  size: number
  isEnabled: boolean
  /** The skill came with the project. The agent chooses such skills on its own only with the user's permission. */
  isForeign: boolean
  /** The skill came with the project, and the user hasn't permitted such skills. */
  isHeldBack: boolean
}

export const SKILL_CATEGORIES = [
  '文档处理',
  '开发工具',
  '浏览器自动化',
  '数据分析',
  '多媒体',
  '效率工具',
] as const

export type SkillCategory = (typeof SKILL_CATEGORIES)[number]
