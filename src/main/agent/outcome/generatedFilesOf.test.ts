/*
 * Passes hand-made call records to `generatedFilesOf`, once directly and once after a trip through
 * a checkpoint. The paths lie in a real temporary folder because the function leaves out files
 * that it can't find on the disk.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { checkpointOf, restoreCheckpoint } from '../task/checkpoint/checkpointRecord'
import { emptyState } from '../task/state/AgentState'
import { generatedFilesOf } from './generatedFilesOf'

const folder = mkdtempSync(join(tmpdir(), 'generated-'))
const file = (name: string) => join(folder, name)
afterAll(() => rmSync(folder, { recursive: true }))

it('returns the written files that still exist, without duplicates, also after a restart', () => {
  for (const name of ['new.ts', 'old.ts', 'made.svg', '合同.docx']) writeFileSync(file(name), '')
  const call = { name: 'any', args: {}, result: '', success: true, duration: 0, timestamp: 0 }
  // 'new.ts' occurs twice: the first call has `beforeContent` null and makes it 'added', and the
  // later call must not turn it into 'modified'. 'gone.ts' is never written to the disk, so it
  // must be missing from the result.
  const records = [
    { ...call, changedFiles: [file('new.ts')], beforeContent: null },
    { ...call, changedFiles: [file('gone.ts')] },
    {
      ...call,
      changedFiles: [file('old.ts'), file('new.ts'), file('made.svg')],
      addedFiles: [file('made.svg')],
    },
    { ...call, documents: [file('合同.docx')] },
    call,
  ]
  expect(generatedFilesOf(records)).toEqual([
    { path: file('new.ts'), name: 'new.ts', type: 'ts', changeType: 'added' },
    { path: file('old.ts'), name: 'old.ts', type: 'ts', changeType: 'modified' },
    { path: file('made.svg'), name: 'made.svg', type: 'svg', changeType: 'added' },
    { path: file('合同.docx'), name: '合同.docx', type: 'docx', changeType: 'added' },
  ])

  const messages = [{ role: 'user' as const, content: '写' }]
  const stored = checkpointOf({ ...emptyState(), messages, toolExecutions: records })
  // The trip through JSON acts as the restart. A checkpoint that can't be restored gives an empty
  // list, which fails the comparison below.
  const restored = restoreCheckpoint(JSON.parse(JSON.stringify(stored)))?.toolExecutions ?? []
  expect(generatedFilesOf(restored)).toEqual(generatedFilesOf(records))
})
