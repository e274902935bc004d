import { mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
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

test('keeps texts over restarts, encrypted and readable only for their owner', async () => {
  const onNoStore = vi.fn<() => void>()
  await open(onNoStore).set('token', 'very-secret')
  expect(onNoStore).toHaveBeenCalledOnce()
  expect(await open().get('token')).toBe('very-secret')
  for (const file of readdirSync(folder)) {
    expect(readFileSync(join(folder, file), 'utf8')).not.toContain('very-secret')
    if (process.platform !== 'win32') expect(statSync(join(folder, file)).mode & 0o077).toBe(0)
  }
})

test('stores a text at the second attempt if the first one could not be written', async () => {
  const secrets = open()
  await secrets.set('token', 'first')
  const inTheWay = join(folder, 'secrets.json.tmp')
  mkdirSync(inTheWay)
  await expect(secrets.set('token', 'second')).rejects.toThrow()
  await expect(secrets.remove('token')).rejects.toThrow()
  expect(await secrets.get('token')).toBe('first')
  rmSync(inTheWay, { recursive: true })
  await secrets.set('token', 'second')
  expect(await open().get('token')).toBe('second')
})

test.each([
  ['secrets.json', '{"iv":"AAAA"'],
  ['secrets.key', ''],
])(
  'keeps undecryptable texts under another name and starts again when %s is damaged',
  async (file, content) => {
    vi.spyOn(console, 'error').mockImplementation(() => {})
    await open().set('token', 'first')
    writeFileSync(join(folder, file), content)
    const secrets = open()
    expect(await secrets.all()).toEqual({})
    await secrets.set('token', 'second')
    expect(await open().get('token')).toBe('second')
    expect(readdirSync(folder).some((name) => name.includes('.corrupt-'))).toBe(true)
  },
)
