/*
 * Checks the encrypted store on real files, with a replacement for the system's credential store
 * whose state each test can switch. Opening the store again on the same folder stands for a
 * restart of the program. The tests cover normal use, failed writes, damaged files, and a
 * credential store that gives no key for a while.
 */
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { EncryptedSecrets } from './secretStore'

/** The system's credential store: its keys by name, and how it responds. */
const system = vi.hoisted(() => ({
  keys: new Map<string, string>(),
  state: 'missing' as 'missing' | 'open' | 'cancelled' | 'asking',
}))
// Vitest moves this call above the imports, so the state it uses has to be created with
// vi.hoisted.
vi.mock('./systemKey', () => ({
  systemKey: (name: string) => ({
    read: async () => {
      if (system.state === 'missing') throw new Error('none')
      // Never settles, like a question that the user leaves unanswered.
      if (system.state === 'asking') await new Promise(() => {})
      return system.state === 'open' ? system.keys.get(name) : undefined
    },
    write: async (key: string) => {
      if (system.state === 'missing') throw new Error('none')
      system.keys.set(name, key) // like the real one, asks again and replaces the former key
    },
  }),
}))

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'secrets-'))
  system.state = 'missing'
  system.keys.clear()
})
const open = (onNoStore = () => {}) => new EncryptedSecrets(folder, onNoStore)

test('keeps texts over restarts, encrypted and readable only for their owner', async () => {
  const onNoStore = vi.fn<() => void>()
  await open(onNoStore).set('token', 'very-secret')
  expect(onNoStore).toHaveBeenCalledOnce()
  expect(await open().get('token')).toBe('very-secret')
  for (const file of readdirSync(folder)) {
    expect(readFileSync(join(folder, file), 'utf8')).not.toContain('very-secret')
    // The mask selects the rights of the group and of others: 0o600 gives 0, while 0o644 would
    // give 0o044.
    if (process.platform !== 'win32') expect(statSync(join(folder, file)).mode & 0o077).toBe(0)
  }
})

test('stores a text at the second attempt if the first one could not be written', async () => {
  const secrets = open()
  await secrets.set('token', 'first')
  // A folder with the name of the temporary file makes every write fail until it is removed.
  const inTheWay = join(folder, 'secrets.json.tmp')
  mkdirSync(inTheWay)
  await expect(secrets.set('token', 'second')).rejects.toThrow()
  await expect(secrets.remove('token')).rejects.toThrow()
  // Both failed changes must have put the former text back. Otherwise the next call with 'second'
  // would see no difference and write nothing.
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

describe('while the system’s credential store can’t be read', () => {
  // Stores a text while the system provides its key, so that no key file exists and the text
  // depends on the system's store.
  beforeEach(async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {})
    system.state = 'open'
    await open().set('token', 'stored')
  })

  test.each(['missing', 'cancelled', 'asking'] as const)(
    'changes apply to this run and are stored later: %s',
    async (state) => {
      system.state = state
      const secrets = open()
      // Rejects rather than returning undefined, which would look as if no such text were stored.
      // In the state 'asking', this first call waits for the time limit.
      await expect(secrets.get('token')).rejects.toThrow('密码保管处')
      await secrets.set('added', 'now')
      expect(await secrets.readableNow()).toEqual({ texts: { added: 'now' }, isComplete: false })

      // Another instance doesn't see the change, which so far exists only in memory.
      expect(await open().readableNow()).toEqual({ texts: {}, isComplete: false })
      system.state = 'open'
      // Starts a new attempt, even if the first one is still waiting for an answer.
      await secrets.openAgain()
      expect(await secrets.all()).toEqual({ token: 'stored', added: 'now' })
      // A fresh instance shows that the pending change was written to the file together with the
      // old text.
      expect(await open().all()).toEqual({ token: 'stored', added: 'now' })
    },
  )

  test('the user can start with a new file, and the old one stays readable', async () => {
    system.state = 'cancelled'
    const secrets = open()
    await secrets.set('token', 'new')
    // The cancelled system doesn't return the new key after it is written, so the key goes into a
    // key file instead.
    await secrets.replaceUnreadable()
    expect(await secrets.get('token')).toBe('new')

    system.state = 'open'
    expect(await open().get('token')).toBe('new')
    const former = readdirSync(folder).find((name) => name.includes('.locked-'))
    renameSync(join(folder, former!), join(folder, 'secrets.json'))
    // While a key file exists, the system's store isn't asked. Its former key is still there,
    // because the new one was written under a different name.
    rmSync(join(folder, 'secrets.key'), { force: true })
    expect(await open().get('token')).toBe('stored')
  })
})
