import { dirname, join } from 'node:path'
import type { SkillState } from '../../../shared/hostApi/skills'
import { isRecord, listOf } from '../../../shared/record'
import { readJsonSync, writeJson } from '../../base/files/jsonFile'
import { realPathOf } from '../../base/files/paths'
import { userDataFolder } from '../../base/program/appFolders'
import type { SkillMeta } from './loadSkills'

/** What the file holds beside what the page is told. */
interface StoredState extends SkillState {
  /**
   * Folders inside projects whose skills the user lets the agent use by itself, or not: all that a project brings
   * along, or the one of a skill that the user has put there.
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
    disabled: onlyTexts(listOf(disabled)),
    autoUse: autoUse !== false,
    initialized: initialized === true,
    ...(isRecord(allowed) && {
      allowed: Object.fromEntries(Object.entries(allowed).map(([folder, is]) => [folder, is === true])),
    }),
  }
}

const onlyTexts = (values: unknown[]): string[] => [
  ...new Set(values.filter((value) => typeof value === 'string')),
]

/** A file that can't be written changes nothing for this run. */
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

/** Takes over what the page kept before the main process did; whatever the user has chosen since then stays. */
export async function syncLegacyDisabled(slugs: unknown[]): Promise<void> {
  if (!currentState().initialized) await change({ disabled: onlyTexts(slugs) })
}

/** Whether the agent may use a skill by itself; nothing before the user was asked. Their own library needs no word. */
export function mayBeUsed({ dir, source }: SkillMeta): boolean | undefined {
  if (source === 'global') return true
  const { allowed = {} } = currentState()
  return allowed[realPathOf(dir)] ?? allowed[realPathOf(dirname(dir))]
}

/** Whether a project has brought the skill along; others the user has put there. */
export function isForeign({ dir, source }: SkillMeta): boolean {
  return source === 'project' && !currentState().allowed?.[realPathOf(dir)]
}

/** The folder is one skill's, or the one in which all skills of a project lie. */
export function setAllowed(folder: string, isAllowed: boolean | undefined): Promise<void> {
  const { allowed, initialized } = currentState()
  return change({ allowed: { ...allowed, [realPathOf(folder)]: isAllowed }, initialized })
}
