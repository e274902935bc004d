/*
 * Checks what a decision on one folder means for those around it, with undefined where none
 * applies.
 */
import { expect, it } from 'vitest'
import { createTestStorage, openTestWindow } from '../../../storage/testStorage'

it('trust applies to subfolders, distrust only to the folder itself', async () => {
  createTestStorage()
  openTestWindow()
  // Imported here, not at the top, so that the module loads after the test storage and window are
  // set up.
  const { setTrust, isFolderTrusted } = await import('./trust')
  expect(isFolderTrusted('/home/u/app')).toBeUndefined()
  await setTrust('/home/u/app', true)
  await setTrust('/home/u/app/vendor', false)
  await setTrust('/home/u/下载', false)
  // app2 merely begins like the trusted path, so it stays undecided.
  const folders = ['/home/u', '/home/u/app', '/home/u/app/src', '/home/u/app2', '/home/u/app/vendor']
  expect(folders.map(isFolderTrusted)).toEqual([undefined, true, true, undefined, false])
  expect(['/home/u/下载', '/home/u/下载/x', '/home/u/app/vendor/x'].map(isFolderTrusted)).toEqual([
    false,
    undefined,
    undefined,
  ])
  await setTrust('/home/u/下载', true)
  expect(isFolderTrusted('/home/u/下载/x')).toBe(true)
})
