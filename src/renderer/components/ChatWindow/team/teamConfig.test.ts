/*
 * Tests how team configurations are saved, how a folder's team is chosen and which teams are
 * offered. Settings and the folder's files are replaced by maps in memory, and fake timers control
 * the save delay and the duration of a write. Each test imports `teamConfig` itself, after the
 * modules were reset, so the module's store starts empty.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'

/**
 * Vitest moves `vi.mock` above the imports, so the map that its factory uses has to be hoisted as
 * well.
 */
const settings = vi.hoisted(() => new Map<string, string>())
vi.mock('../../../storage/settingsDb', () => ({
  hydrateSettings: async () => true,
  getSetting: (key: string) => settings.get(key) ?? null,
  changeSetting: async (key: string, change: (stored: string | null) => string) =>
    void settings.set(key, change(settings.get(key) ?? null)),
}))

const folder = '/shop'
const file = `${folder}/.rezazevar/team-config.json`
let files: Map<string, string>
let writes: string[]

beforeEach(() => {
  // Without this, the configurations loaded by one test would still be in the module's store in
  // the next.
  vi.resetModules()
  vi.useFakeTimers()
  files = new Map()
  writes = []
  settings.clear()
  vi.stubGlobal('hostApi', {
    workspace: {
      readNote: async (at: string, name: string) => files.get(`${at}/.rezazevar/${name}`) ?? '',
      // A write takes a second of fake time and is recorded only when it ends, so a test can make
      // changes while it is under way.
      writeNote: async (at: string, name: string, text: string) => {
        await new Promise((written) => setTimeout(written, 1000))
        files.set(`${at}/.rezazevar/${name}`, text)
        writes.push(text)
        return { success: true }
      },
    },
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const team = (name: string, roleIds = ['ui-designer']) => ({ id: 'own', name, roleIds })
const store = (config: object) => files.set(file, JSON.stringify(config))
/**
 * The switch is kept in the settings by folder, apart from the team file.
 */
const enable = () => settings.set('quorvel_team_folders', JSON.stringify({ [folder]: true }))

// The three names arrive at 0, 50 and 100 ms, within the 400 ms delay, so the first write contains
// only the last one. It runs from 400 to 1400 ms. The change at 750 ms falls into it and causes a
// second write.
it('writes quick changes one after another, the newest last', async () => {
  const { changeTeamConfig, loadTeamConfig } = await import('./teamConfig')
  for (const name of ['前', '前端', '前端组']) {
    changeTeamConfig(folder, { teams: [team(name)] })
    await vi.advanceTimersByTimeAsync(50)
  }
  await vi.advanceTimersByTimeAsync(600)
  changeTeamConfig(folder, { enabled: true, activeTeamId: 'own' }) // while the first is being written
  // The folder is still being saved, so loading returns the configuration in memory instead of the
  // older file.
  expect((await loadTeamConfig(folder)).enabled).toBe(true)
  await vi.runAllTimersAsync()
  expect(writes).toHaveLength(2)
  expect(JSON.parse(writes[1]!)).toEqual({ teams: [team('前端组')], activeTeamId: 'own' })
})

// The first case has `enabled` in the file, which must not count. In the second, the first team
// has no roles but isn't the active one. In the third, the active id matches no team.
it.each([
  [
    'nothing where only the folder itself wants a team',
    { teams: [team('a')], activeTeamId: 'own', enabled: true },
    undefined,
  ],
  [
    'the active team',
    { teams: [team('a', []), { ...team('b'), id: 'b' }], activeTeamId: 'b' },
    ['ui-designer'],
  ],
  ['else the first', { teams: [team('a')], activeTeamId: 'gone' }, ['ui-designer']],
])('assigns the tasks of a folder to %s', async (_, config, roleIds) => {
  store(config)
  // A row that expects roles also needs the folder to be enabled in the settings.
  if (roleIds) enable()
  const { teamOfFolder } = await import('./teamConfig')
  expect((await teamOfFolder(folder))?.roleIds).toEqual(roleIds)
})

it('uses the default team when the chosen one has no roles, and keeps the user’s teams', async () => {
  store({ teams: [team('a', [])], activeTeamId: 'own' })
  enable()
  const { teamOfFolder } = await import('./teamConfig')
  // The first template takes over, and it has four roles.
  expect((await teamOfFolder(folder))?.roleIds).toHaveLength(4)
  // The fallback team is saved after a delay, so the file is complete only when the timers have
  // run.
  await vi.runAllTimersAsync()
  expect(JSON.parse(files.get(file)!)).toMatchObject({
    teams: [{ id: 'own' }, { id: 'fullstack-dev' }],
    activeTeamId: 'fullstack-dev',
  })
})

it('offers templates with the folder’s changes, but no teams without roles', async () => {
  const { offeredTeams } = await import('./teamConfig')
  // Has the id of a template, so it takes that template's place as the third entry. The team with
  // an id of its own goes to the end.
  const changed = { id: 'all-round', name: '我们', roleIds: ['ui-designer'] }
  const offered = offeredTeams([team('空', []), changed, { ...team('自己'), id: 'mine' }])
  expect(offered.map(({ name }) => name)).toEqual([
    ...['全栈开发', '产品设计', '我们', '前端专项', '后端运维', '调研写作'],
    '自己',
  ])
})
