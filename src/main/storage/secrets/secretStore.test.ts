import { mkdtempSync, readFileSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { EncryptedSecrets } from './secretStore'

vi.mock('./systemKey', () => ({
  systemKey: () => ({
    read: () => Promise.reject(new Error('none')),
    write: () => Promise.reject(new Error('none')),
  }),
}))

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'secrets-'))
})
const open = (onNoStore = () => {}) => new EncryptedSecrets(folder, onNoStore)

test('keeps texts over restarts, never in the clear, for their owner only', async () => {
  const told = vi.fn<() => void>()
  await open(told).set('token', 'very-secret')
  expect(told).toHaveBeenCalledOnce()
  expect(await open().get('token')).toBe('very-secret')
  for (const file of readdirSync(folder)) {
    expect(readFileSync(join(folder, file), 'utf8')).not.toContain('very-secret')
    if (process.platform !== 'win32') expect(statSync(join(folder, file)).mode & 0o077).toBe(0)
  }
})

test.each([
  ['secrets.json', '{"iv":"AAAA"'],
  ['secrets.key', ''],
])('sets aside what it cannot decrypt and goes on when %s is damaged', async (file, content) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await open().set('token', 'first')
  writeFileSync(join(folder, file), content)
  const secrets = open()
  expect(await secrets.all()).toEqual({})
  await secrets.set('token', 'second')
  expect(await open().get('token')).toBe('second')
  expect(readdirSync(folder).some((name) => name.includes('.corrupt-'))).toBe(true)
})
