/*
 * Checks how the administrators' search default, the user's own choice and the user's role
 * together decide whether search is on. The service answers 'true' in each case, so a result of
 * false comes from the choice or the role.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { accepted, createTestPage, loadServices } from '../../../services/testPage'
import { createTestStorage } from '../../../storage/testStorage'

afterEach(() => vi.unstubAllGlobals())

it.each([
  ['who has never switched it', true, undefined, true],
  ['who has switched it off', true, 'false', false],
  ['who is no administrator', false, undefined, false],
])('applies the service’s search default to an administrator %s', async (_, isAdmin, chosen, isOn) => {
  const user = { id: 'u1', nickname: '梅', isAdmin }
  const session = { token: 't', user, createdAt: Date.now(), expiresAt: Date.now() + 1e6 }
  const page = createTestPage({ auth_session: JSON.stringify(session), server_jwt_token: 'device' })
  const storage = createTestStorage()
  // Without a choice the setting stays absent, which differs from a stored 'false': only an absent
  // one lets the default apply.
  if (chosen) storage.put('quorvel_settings_db', 'settings', { search: chosen })
  page.answer('GET /api/auth/me', accepted({}))
  page.answer('GET /api/admin/settings', accepted([{ key: 'search_enabled', value: 'true' }]))
  await loadServices()
  const { isSwitchedOn, loadSearchDefault } = await import('./switches')
  await loadSearchDefault()
  expect(isSwitchedOn('search')).toBe(isOn)
})
