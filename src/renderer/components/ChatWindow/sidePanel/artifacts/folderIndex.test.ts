/*
 * Checks how entriesIn filters and rebuilds the entries of a folder's list, one table row per kind
 * of entry, always with /w as the folder.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from '../../../../storage/testStorage'

beforeEach(() => {
  vi.unstubAllGlobals()
  createTestStorage()
  openTestWindow()
})

/**
 * Has no name or type: both are derived from the path, so values given for them are ignored.
 */
const entry = (fields: object) => ({
  id: 'art-1',
  conversationId: 'c',
  path: '/w/a.docx',
  size: 9,
  ...fields,
})
const known = { id: 'art-1', conversationId: 'c', path: '/w/a.docx', size: 9, name: 'a.docx', type: 'docx' }

it.each([
  ['one of this folder', entry({}), [known]],
  ['one that pretends to be another', entry({ name: '工资.xlsx', type: 'code', html: '<p>' }), [known]],
  ['a size that is none', entry({ size: '9' }), [{ ...known, size: 0 }]],
  ['a neighbour’s', entry({ path: '/w-2/a.docx' }), []],
  ['a way out', entry({ path: '/w/../etc/passwd' }), []],
  ['another machine’s', entry({ path: '\\\\host\\share\\a.docx' }), []],
  ['another machine’s in web style', entry({ path: '//host/w/a.docx' }), []],
  ['no path', entry({ path: 7 }), []],
  ['no record', null, []],
])('reads %s from a folder’s list as expected', async (_, value, entries) => {
  // Imported here so that the module first loads after beforeEach has set up storage and window.
  const { entriesIn } = await import('./folderIndex')
  expect(entriesIn(JSON.stringify([value]), '/w')).toEqual(entries)
})
