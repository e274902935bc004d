/*
 * Checks when the question about trust appears and how far a decision reaches, against test
 * storage that is set up anew for each test.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from '../../../storage/testStorage'

/**
 * Hoisted because the mock below is moved above the imports and uses it. It answers null only once
 * `closeWhen` resolves, so the first test would hang if leaving the folder didn't close the
 * question.
 */
const ask = vi.hoisted(() =>
  vi.fn(({ closeWhen }: { closeWhen: Promise<void> }) => closeWhen.then(() => null)),
)
vi.mock('../../controls/overlays/ask', () => ({ askToChoose: ask }))

beforeEach(() => {
  createTestStorage()
  openTestWindow()
})

it('asks about the open folder, and closes the question when the user leaves the folder', async () => {
  const { askForTrust } = await import('./trust')
  const { closeWorkspace, openFolder } = await import('./useFolder')
  openFolder({ path: '/home/u/app', name: 'app' })
  const asking = askForTrust('/home/u/app')
  await vi.waitFor(() => expect(ask).toHaveBeenCalledOnce())
  closeWorkspace()
  await asking
  // The folder is no longer open, so no second question may appear.
  await askForTrust('/home/u/app')
  expect(ask).toHaveBeenCalledOnce()
})

it('trust applies to subfolders, distrust only to the folder itself', async () => {
  const { setTrust } = await import('../../../storage/folderTrust')
  const { isFolderTrusted } = await import('./trust')
  expect(isFolderTrusted('/home/u/app')).toBeUndefined()
  await setTrust('/home/u/app', true)
  await setTrust('/home/u/app/vendor', false)
  await setTrust('/home/u/下载', false)
  // "/home/u/app2" begins with the same text as the trusted folder but isn't inside it, so it
  // stays undecided.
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
