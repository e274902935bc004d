/*
 * Runs the migrations on real files below a temporary root. The data folder lies next to the
 * former ones there, because the copying step looks for them beside it. Each new MigrationRunner
 * stands for a start of the program and learns only from the note file which steps are done.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { migrateLegacyBrandData } from './migrateLegacyBrandData'
import { MigrationRunner, recordMigrations } from './migrations'
import { RecordStore } from './recordStore'

let root: string
let userData: string
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'migrations-'))
  userData = join(root, 'quorvel')
})
afterEach(() => rmSync(root, { recursive: true, force: true }))

it('records a step only after it has succeeded, and runs it once', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const first = vi.fn(async () => {})
  const second = vi.fn<() => Promise<void>>().mockRejectedValueOnce(new Error('full')).mockResolvedValue()
  const third = vi.fn(async () => {})
  const steps = [first, second, third].map((run, index) => ({ id: `step-${index}`, run }))
  // The first run stops at the second step, so the third isn't reached. The second run skips the
  // first step and completes the other two, and the last run finds nothing to do. This gives 1, 2
  // and 1 calls.
  await new MigrationRunner(userData).run(steps)
  expect(third).not.toHaveBeenCalled()
  await new MigrationRunner(userData).run(steps)
  await new MigrationRunner(userData).run(steps)
  expect([first, second, third].map((step) => step.mock.calls.length)).toEqual([1, 2, 1])
  expect(logged).toHaveBeenCalledOnce()
  logged.mockRestore()
})

it('moves tasks out of the former array', async () => {
  // One record has no creation time, which shows that moving records adds none.
  write('quorvel/database/agent_tasks.json', JSON.stringify([{ id: 'a' }, { id: 'b', createdAt: 5 }]))
  await new MigrationRunner(userData).run(recordMigrations)
  const { items } = await new RecordStore(join(userData, 'database')).collection('agent_tasks').findAll()
  expect(items).toEqual([{ id: 'a' }, { id: 'b', createdAt: 5 }])
})

it('agents of earlier releases keep working without questions, and are changed only once', async () => {
  write('quorvel/agent-definitions.json', JSON.stringify([{ id: 'a', config: { autoApproveTools: false } }]))
  const asksAfterStart = async () => {
    await new MigrationRunner(userData).run(recordMigrations)
    return !JSON.parse(read('agent-definitions.json'))[0].config.autoApproveTools
  }
  expect(await asksAfterStart()).toBe(false)
  // Stands for a user who turns questions on again. The step is already noted, so the next start
  // must keep this choice.
  write('quorvel/agent-definitions.json', JSON.stringify([{ id: 'a', config: { autoApproveTools: false } }]))
  expect(await asksAfterStart()).toBe(true)
})

it('imports missing files from the former folders once', async () => {
  write('mervane/database/notes.json', 'former')
  write('mervane/database/more.json', 'former')
  write('mervane/Cache/large', 'x')
  // The folders are copied in a fixed order and existing files are kept, so the version from
  // "mervane" wins over this one.
  write('rzd/database/more.json', 'older')
  write('rzd/agents/one.vesk', 'older')
  write('quorvel/database/notes.json', 'current')
  await migrateLegacyBrandData(userData)
  expect(['database/notes.json', 'database/more.json', 'agents/one.vesk'].map(read)).toEqual([
    'current',
    'former',
    'older',
  ])
  expect(existsSync(join(userData, 'Cache'))).toBe(false)
  expect(existsSync(join(root, 'mervane/database/more.json'))).toBe(true)

  // A file that the user has deleted since must not return from the former folder.
  rmSync(join(userData, 'agents/one.vesk'))
  await migrateLegacyBrandData(userData)
  expect(existsSync(join(userData, 'agents/one.vesk'))).toBe(false)
})

/**
 * Paths start at the root here, but at the data folder in `read`.
 */
function write(path: string, text: string): void {
  mkdirSync(join(root, path, '..'), { recursive: true })
  writeFileSync(join(root, path), text)
}

function read(path: string): string {
  return readFileSync(join(userData, path), 'utf8')
}
