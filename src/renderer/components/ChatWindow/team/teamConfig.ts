import { create } from 'zustand'
import { TEAM_TEMPLATES, type TaskTeam } from '../../../../shared/agent/teamRoles'
import { isRecord, parseRecord } from '../../../../shared/record'
import { failure } from '../../../../shared/result'
import { changeSetting, getSetting, hydrateSettings } from '../../../storage/settingsDb'
import { showToast } from '../../controls/overlays/Toast'
import type { TeamChoice } from './asTeam'

/** The teams of a folder. Its file keeps them, but for `enabled`: a folder from outside can't decide that. */
export interface TeamConfig {
  teams: TaskTeam[]
  activeTeamId: string | null
  /** Whether goals go to the active team rather than to a single agent. */
  enabled: boolean
}

const SAVE_DELAY_MS = 400
const FILE = 'team-config.json'
/** The setting that keeps for which folders goals go to a team. */
const ENABLED = 'quorvel_team_folders'

const noTeams: TeamConfig = { teams: [], activeTeamId: null, enabled: false }

/** By folder. What is chosen without one holds in this window. */
const useTeamConfigs = create<Record<string, TeamConfig>>()(() => ({}))

export const useTeamConfig = (folder = ''): TeamConfig =>
  useTeamConfigs((configs) => configs[folder] ?? noTeams)

const configOf = (folder: string): TeamConfig => useTeamConfigs.getState()[folder] ?? noTeams

export const activeTeam = ({
  teams,
  activeTeamId,
}: Pick<TeamConfig, 'teams' | 'activeTeamId'>): TaskTeam | undefined =>
  teams.find(({ id }) => id === activeTeamId)

/** Folders whose file is behind what this window knows. */
const saving = new Set<string>()

/** Reads the folder's teams anew: another window or a colleague may have changed them. */
export async function loadTeamConfig(folder = ''): Promise<TeamConfig> {
  if (!folder || saving.has(folder)) return configOf(folder)
  const [text] = await Promise.all([
    hostApi.workspace.readNote(folder, FILE).catch(() => ''), // there are no teams yet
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

/** Changes in quick succession, such as a name that is being typed, are written together. */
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

/** The templates, as the folder has changed them, and its other teams. One without roles is no team yet. */
export function offeredTeams(teams: readonly TaskTeam[]): TaskTeam[] {
  const ready = teams.filter(({ roleIds }) => roleIds.length > 0)
  return [...new Map([...TEAM_TEMPLATES, ...ready].map((team) => [team.id, team])).values()]
}

/** Makes an offered team the active one, and the folder's own. */
export function chooseTeam(folder: string | undefined, { id, name, roleIds }: TaskTeam): void {
  const { teams } = configOf(folder ?? '')
  const at = teams.findIndex((team) => team.id === id)
  const chosen = { id, name, roleIds }
  changeTeamConfig(folder, {
    teams: at < 0 ? [...teams, chosen] : teams.with(at, chosen),
    activeTeamId: id,
  })
}

/** Who works on the next goal while goals go to a team. */
export function teamForGoal(config: TeamConfig): TaskTeam {
  const team = activeTeam(config) ?? config.teams[0]
  return team && team.roleIds.length > 0 ? team : offeredTeams(config.teams)[0]!
}

/** The folder's team; none where goals go to a single agent. */
export async function teamOfFolder(folder?: string): Promise<TeamChoice | undefined> {
  const known = useTeamConfigs.getState()[folder ?? ''] // and shown beside the goal
  const config = known ?? (await loadTeamConfig(folder))
  if (!config.enabled) return undefined
  const team = teamForGoal(config)
  if (!config.teams.includes(team)) chooseTeam(folder, team)
  return { roleIds: team.roleIds, mayBeAlone: true }
}
