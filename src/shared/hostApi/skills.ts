import type { OperationResult } from '../result'

/** Without a folder, the one that was opened last is meant. */
export interface SkillsApi {
  /** The project's skills, then those of the user's library that it has not. */
  list(project?: string): Promise<OperationResult<SkillListEntry[]>>
  /** Copies a skill of the library into the project. */
  installToProject(slug: string, project?: string): Promise<OperationResult>
  /** Deletes it from the project; the library keeps its own. */
  uninstallFromProject(slug: string, project?: string): Promise<OperationResult>
  /** Puts the skills of a repository, or the text of a SKILL.md, into the project, or without one into the user's library. Answers their names. */
  import(source: string, project?: string): Promise<OperationResult<string[]>>
  /** Whether the agent may use by itself what the project has brought along. */
  allowProject(isAllowed: boolean, project?: string): Promise<OperationResult>
  getMd(slug: string, project?: string): Promise<OperationResult<string>>
  getState(): Promise<OperationResult<SkillState>>
  setEnabled(slug: string, isEnabled: boolean): Promise<OperationResult<SkillState>>
  setAutoUse(isOn: boolean): Promise<OperationResult<SkillState>>
  /** Takes over what the page kept of former versions, unless something has been set since. */
  syncLegacyDisabled(ids: string[]): Promise<OperationResult<SkillState>>
}

/** The user's switches for skills. */
export interface SkillState {
  /** The slugs of skills that the agent must not use. */
  disabled: string[]
  /** The agent picks skills that fit a task by itself. */
  autoUse: boolean
  /** The user, or what an earlier version kept, has set something. */
  initialized: boolean
}

export interface SkillListEntry {
  slug: string
  name: string
  description: string
  version?: string
  /** In the project, or only in the user's library. */
  source: 'project' | 'global'
  category: SkillCategory
  tags: string[]
  /** Of all its files, in bytes. */
  size: number
  isEnabled: boolean
  /** The project has brought it along: the agent uses such ones by itself only when the user allows it. */
  isForeign: boolean
  /** It is such a one, and not allowed. */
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
