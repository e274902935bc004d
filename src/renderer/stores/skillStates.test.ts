/*
 * Tests how stored skill states combine with what the skills themselves say, and what the agent is
 * told of them. The states are one JSON setting, which each test writes to storage before it
 * imports the module.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from '../storage/testStorage'

const KEY = 'quorvel_skill_states'
let storage: ReturnType<typeof createTestStorage>

beforeEach(() => {
  vi.unstubAllGlobals()
  // Each test needs a fresh module, or it would see the settings that the previous one had loaded.
  vi.resetModules()
  storage = createTestStorage()
  openTestWindow()
})

it("the user's choice of skills counts before what they bring along, and survives a damaged entry", async () => {
  storage.plain.set(
    KEY,
    '{"email": {"installed": true, "enabled": false}, "pdf": {"installed": false}, "web": 1}',
  )
  const { filterInstalledSkills } = await import('./skillStates')
  // The stored states remove 'pdf' and add 'email', although it is disabled. The entry of 'web' is
  // a number and is ignored, so its own value counts. The id 'constructor' has no entry, but a
  // plain object lookup would find an inherited member.
  const skills = [
    { id: 'pdf', installed: true },
    { id: 'web', installed: true },
    { id: 'email', installed: false },
    { id: 'constructor' },
  ]
  expect(filterInstalledSkills(skills).map(({ id }) => id)).toEqual(['web', 'email'])
})

it('switching a skill leaves the others as they are', async () => {
  storage.plain.set(KEY, '{"email": {"installed": false, "enabled": true}}')
  const { updateSkillEnabled } = await import('./skillStates')
  const { getSetting } = await import('../storage/settingsDb')
  updateSkillEnabled('email', false)
  // A skill without an entry becomes installed when it is switched on.
  updateSkillEnabled('video', true)
  await vi.waitFor(() =>
    expect(JSON.parse(getSetting(KEY)!)).toEqual({
      email: { installed: false, enabled: false },
      video: { installed: true, enabled: true },
    }),
  )
})

it('the agent hears of each switch, and once of those that were off before it kept them itself', async () => {
  storage.plain.set(KEY, '{"skill:pdf": {"enabled": false}, "web": {"enabled": true}}')
  const skills = { setEnabled: vi.fn(), syncLegacyDisabled: vi.fn() }
  vi.stubGlobal('hostApi', { skills })
  Object.assign(window, { hostApi: { skills } })
  const { syncLegacyDisabledSkills, updateSkillEnabled } = await import('./skillStates')
  await syncLegacyDisabledSkills()
  // Only the disabled skill is reported, with its full id.
  expect(skills.syncLegacyDisabled).toHaveBeenCalledExactlyOnceWith(['skill:pdf'])
  // For setEnabled the prefix 'skill:' is removed, but 'skill-email' is passed on unchanged.
  updateSkillEnabled('skill:pdf', true)
  updateSkillEnabled('skill-email', false)
  expect(skills.setEnabled.mock.calls).toEqual([
    ['pdf', true],
    ['skill-email', false],
  ])
})
