/*
 * Calls `showRealProject` twice in a row for a single write record and compares what each call
 * returns. The project is a real folder with a `package.json` inside the workspace, so its
 * snapshot can be read from disk.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { startCallMemory } from '../../calls/CallMemory'
import { emptyState } from '../../task/state/AgentState'
import { contextOf } from '../../testAgent'
import type { LoopRun } from '../LoopRun'
import { newLoopState } from '../LoopState'
import { showRealProject } from './showRealProject'

const workspacePath = mkdtempSync(join(tmpdir(), 'quorvel-project-'))
afterAll(() => rmSync(workspacePath, { recursive: true }))
const shop = join(workspacePath, 'shop')
mkdirSync(shop)
writeFileSync(join(shop, 'package.json'), '{"name":"shop"}')

async function after(...changedFiles: string[]) {
  const { context } = contextOf()
  const run = { ...context, task: { ...emptyState(), workspacePath } } as LoopRun
  const time = { duration: 1, timestamp: 1 }
  const record = { name: 'file-write', args: {}, result: '', success: true, changedFiles, ...time }
  const state = { ...newLoopState([], await startCallMemory('')), records: [record] }
  const first = await showRealProject(state, run)
  // The second call gets the state that the first one returned, since the mark that the project
  // was shown lives only there. With the original state it would be shown again.
  return { first: first.message?.content, second: (await showRealProject(first.state, run)).message }
}

it('a project beside the workspace is shown once, and not to whom has made it', async () => {
  const { first, second } = await after(join(shop, 'src/a.ts'))
  expect(first).toContain('"name":"shop"')
  expect(second).toBeUndefined()
  // A changed `package.json` in the project folder marks the project as the agent's own work, so
  // no snapshot is needed.
  expect((await after(join(shop, 'package.json'), join(shop, 'src/a.ts'))).first).toBeUndefined()
  // A file directly in the workspace leads back to the workspace itself, which the model already
  // knows.
  expect((await after(join(workspacePath, 'a.ts'))).first).toBeUndefined()
})
