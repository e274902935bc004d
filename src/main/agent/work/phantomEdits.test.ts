/*
 * Plays single writes against real files and checks that findPhantomEdits reports a file only if
 * its last write left the content unchanged.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { findPhantomEdits, hashTargets, withPreEditHash } from './phantomEdits'

const folder = mkdtempSync(join(tmpdir(), 'quorvel-edits-'))
afterAll(() => rmSync(folder, { recursive: true }))

/** A batch with one write, which leaves the text in the file; without a text it leaves the file alone. */
async function write(
  path: string,
  text?: string,
  changed = join(folder, path),
): Promise<ToolExecutionRecord> {
  const call = {
    id: '1',
    type: 'function' as const,
    function: { name: 'file-write', arguments: JSON.stringify({ path }) },
  }
  // The hash has to be taken before the file is written; taken afterwards, it would match the new
  // content and make a real edit look like none.
  const hashes = await hashTargets([call], folder)
  if (text !== undefined) writeFileSync(changed, text)
  const record = { name: 'file-write', args: { path }, result: '', success: true, duration: 1, timestamp: 1 }
  return withPreEditHash({ ...record, changedFiles: [changed] }, hashes, folder)
}

it('a write that left its file as it was is found, and no other', async () => {
  writeFileSync(join(folder, 'old.ts'), 'a')
  writeFileSync(join(folder, 'debug.ts'), 'a')
  writeFileSync(join(folder, 'same.ts'), 'a')
  // The writes are awaited one by one, so the last one to debug.ts starts from 'ab' and its hash
  // differs from the final 'a'. same.ts is unchanged too, but its record lists other.ts as the
  // changed file and is skipped.
  const records = [
    await write('old.ts'),
    await write('new.ts', 'a'),
    // A line was added and taken away again.
    await write('debug.ts', 'ab'),
    await write('debug.ts', 'a'),
    await write('same.ts', 'b', join(folder, 'other.ts')),
  ]
  expect(await findPhantomEdits(records, folder)).toEqual([{ name: 'file-write', path: 'old.ts' }])
  // The later write replaces the entry of old.ts, and its content went from 'a' to 'b'.
  expect(await findPhantomEdits([...records, await write('old.ts', 'b')], folder)).toEqual([])
})
