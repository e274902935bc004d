import { dirname, join } from 'node:path'
import type { SkillState } from '../../../shared/hostApi/skills'
import { isRecord, listOf } from '../../../shared/record'
import { readJsonSync, writeJson } from '../../base/files/jsonFile'
import { realPathOf } from '../../base/files/paths'
import { userDataFolder } from '../../base/program/appFolders'
import type { SkillMeta } from './loadSkills'

/** The stored state, including fields that the page doesn't get. */
interface StoredState extends SkillState {
  /**
   * Whether the agent may use the skills in a folder without asking. A folder contains either a single skill that the
   * user has added, or all skills of a project.
   */
  allowed?: Record<string, boolean | undefined>
}

let state: StoredState | undefined

const stateFile = () => join(userDataFolder(), 'skill-state.json')

function currentState(): StoredState {
  return (state ??= readState(readJsonSync(stateFile(), isRecord) ?? {}))
}

function readState({ disabled, autoUse, initialized, allowed }: Record<string, unknown>): StoredState {
  return {
    disabled: uniqueTexts(listOf(disabled)),
    autoUse: autoUse !== false,
    initialized: initialized === true,
    ...(isRecord(allowed) && {
      allowed: Object.fromEntries(Object.entries(allowed).map(([folder, is]) => [folder, is === true])),
    }),
  }
}

const uniqueTexts = (values: unknown[]): string[] => [
  ...new Set(values.filter((value) => typeof value === 'string')),
]

/** Changes the state and saves it. If that fails, the change is kept until the program ends. */
async function change(changes: Partial<StoredState>): Promise<void> {
  state = { ...currentState(), initialized: true, ...changes }
  await writeJson(stateFile(), state).catch((error: unknown) => console.warn('[SkillState] 写入失败:', error))
}

export function getSkillState(): SkillState {
  const { disabled, autoUse, initialized } = currentState()
  return { disabled, autoUse, initialized }
}

export function isSkillEnabled(slug: string): boolean {
  return !currentState().disabled.includes(slug)
}

export function setSkillEnabled(slug: string, enabled: boolean): Promise<void> {
  const others = currentState().disabled.filter((each) => each !== slug)
  return change({ disabled: enabled ? others : [...others, slug] })
}

export function setAutoUseSkills(autoUse: boolean): Promise<void> {
  return change({ autoUse })
}

/**
 * Imports the disabled skills that earlier versions stored in the page, unless the user has changed the state since.
 */
export async function syncLegacyDisabled(slugs: unknown[]): Promise<void> {
  if (!currentState().initialized) await change({ disabled: uniqueTexts(slugs) })
}

/**
 * Whether the agent may use a skill without asking. Undefined if the user hasn't decided yet. Skills of the
 * user's own library and of the program are always allowed.
 */
export function isSkillAllowed({ dir, source }: SkillMeta): boolean | undefined {
  if (source !== 'project') return true
  const { allowed = {} } = currentState()
  return allowed[realPathOf(dir)] ?? allowed[realPathOf(dirname(dir))]
}

/** Whether a skill came with the project instead of being added by the user. */
export function isFromProject({ dir, source }: SkillMeta): boolean {
  return source === 'project' && !currentState().allowed?.[realPathOf(dir)]
}

/**
 * Saves whether the agent may use the skills in a folder without asking. The folder contains either one skill or all
 * skills of a project.
 */
export function setAllowed(folder: string, isAllowed: boolean | undefined): Promise<void> {
  const { allowed, initialized } = currentState()
  return change({ allowed: { ...allowed, [realPathOf(folder)]: isAllowed }, initialized })
}
