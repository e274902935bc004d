import { create } from 'zustand'
import { TEAM_TEMPLATES, type TaskTeam } from '../../../../shared/agent/teamRoles'
import { isRecord, parseRecord } from '../../../../shared/record'
import { failure } from '../../../../shared/result'
import { changeSetting, getSetting, hydrateSettings } from '../../../storage/settingsDb'
import { showToast } from '../../controls/overlays/Toast'
import type { TeamChoice } from './executeAsTeam'

/**
 * The teams of a folder. They are stored in the folder, except `enabled`, which a folder from another source must not
 * control.
 */
export interface TeamConfig {
  teams: TaskTeam[]
  activeTeamId: string | null
  /** Whether tasks are sent to the active team instead of a single agent. */
  enabled: boolean
}

const SAVE_DELAY_MS = 400
const FILE = 'team-config.json'
/** The key of the setting that stores in which folders the team is enabled. */
const ENABLED = 'quorvel_team_folders'

const noTeams: TeamConfig = { teams: [], activeTeamId: null, enabled: false }

/** Team configurations by folder. The one without a folder applies to this window only. */
const useTeamConfigs = create<Record<string, TeamConfig>>()(() => ({}))

export const useTeamConfig = (folder = ''): TeamConfig =>
  useTeamConfigs((configs) => configs[folder] ?? noTeams)

const configOf = (folder: string): TeamConfig => useTeamConfigs.getState()[folder] ?? noTeams

export const activeTeam = ({
  teams,
  activeTeamId,
}: Pick<TeamConfig, 'teams' | 'activeTeamId'>): TaskTeam | undefined =>
  teams.find(({ id }) => id === activeTeamId)

/** Folders whose file doesn't have the latest changes yet. */
const saving = new Set<string>()

/** Reads the folder's teams again, because another window or a colleague may have changed them. */
export async function loadTeamConfig(folder = ''): Promise<TeamConfig> {
  if (!folder || saving.has(folder)) return configOf(folder)
  const [text] = await Promise.all([
    hostApi.workspace.readNote(folder, FILE).catch(() => ''), // the file doesn't exist yet
    hydrateSettings(),
  ])
  const config = { ...readTeams(text), enabled: parseRecord(getSetting(ENABLED))?.[folder] === true }
  if (!saving.has(folder)) useTeamConfigs.setState({ [folder]: config })
  return configOf(folder)
}

function readTeams(text: string): Omit<TeamConfig, 'enabled'> {
  const { teams, activeTeamId } = parseRecord(text) ?? {}
  if (!Array.isArray(teams)) return { teams: [], activeTeamId: null }
  return {
    teams: teams.filter(isTeam).map((team) => ({
      ...team,
      roleIds: team.roleIds.filter((id) => typeof id === 'string'),
    })),
    activeTeamId: typeof activeTeamId === 'string' ? activeTeamId : null,
  }
}

const isTeam = (team: unknown): team is TaskTeam =>
  isRecord(team) &&
  typeof team.id === 'string' &&
  team.id !== '' &&
  typeof team.name === 'string' &&
  Array.isArray(team.roleIds)

export function changeTeamConfig(folder = '', change: Partial<TeamConfig>): void {
  useTeamConfigs.setState({ [folder]: { ...configOf(folder), ...change } })
  if (!folder) return
  const { enabled, ...teams } = change
  if (enabled !== undefined)
    void changeSetting(ENABLED, (stored) => JSON.stringify({ ...parseRecord(stored), [folder]: enabled }))
  if (Object.keys(teams).length > 0 && !saving.has(folder)) void saveTeams(folder)
}

/** Writes the teams of a folder. Quick changes, such as typing a name, are written together. */
async function saveTeams(folder: string): Promise<void> {
  saving.add(folder)
  let written: TeamConfig
  do {
    await new Promise((resolve) => setTimeout(resolve, SAVE_DELAY_MS))
    written = configOf(folder)
    const { teams, activeTeamId } = written
    const text = JSON.stringify({ teams, activeTeamId }, null, 2)
    const saved = await hostApi.workspace.writeNote(folder, FILE, text).catch(failure)
    if (!saved.success) showToast(`保存团队配置失败：${saved.error || '未知错误'}`)
  } while (configOf(folder) !== written)
  saving.delete(folder)
}

/** Returns the templates with the folder's changes, and its other teams. Teams without roles are left out. */
export function offeredTeams(teams: readonly TaskTeam[]): TaskTeam[] {
  const ready = teams.filter(({ roleIds }) => roleIds.length > 0)
  return [...new Map([...TEAM_TEMPLATES, ...ready].map((team) => [team.id, team])).values()]
}

/** Activates an offered team and stores it in the folder. */
export function chooseTeam(folder: string | undefined, { id, name, roleIds }: TaskTeam): void {
  const { teams } = configOf(folder ?? '')
  const at = teams.findIndex((team) => team.id === id)
  const chosen = { id, name, roleIds }
  changeTeamConfig(folder, {
    teams: at < 0 ? [...teams, chosen] : teams.with(at, chosen),
    activeTeamId: id,
  })
}

/** Returns the team for the next task. */
export function teamForGoal(config: TeamConfig): TaskTeam {
  const team = activeTeam(config) ?? config.teams[0]
  return team && team.roleIds.length > 0 ? team : offeredTeams(config.teams)[0]!
}

/** Returns the folder's team, or undefined when single agents work there. */
export async function teamOfFolder(folder?: string): Promise<TeamChoice | undefined> {
  const known = useTeamConfigs.getState()[folder ?? ''] // prefer the loaded configuration, which the user sees
  const config = known ?? (await loadTeamConfig(folder))
  if (!config.enabled) return undefined
  const team = teamForGoal(config)
  if (!config.teams.includes(team)) chooseTeam(folder, team)
  return { roleIds: team.roleIds, onlyNeeded: true }
}
