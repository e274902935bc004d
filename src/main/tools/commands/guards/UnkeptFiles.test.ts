/*
 * Checks that three calls of `at` look up the named files once, although the lookup returns
 * nothing.
 */
import { expect, it, vi } from 'vitest'
import { UnkeptFiles } from './UnkeptFiles'

it('looks up what a command names only once, also if none of it exists', async () => {
  const named = vi.fn(() => [])
  const files = new UnkeptFiles({ workspace: '/w' }, named)
  for (let line = 0; line < 3; line++) expect(await files.at([])).toEqual([])
  expect(named).toHaveBeenCalledOnce()
})
