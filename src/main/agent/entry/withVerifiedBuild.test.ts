/*
 * Tests how a finished task's build is checked and repaired, using a real project folder whose
 * build script fails. A helper passes an already successful result to `withVerifiedBuild` and
 * collects the goals of the repair rounds and the status changes, which the tests compare.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { noUsage } from '../../../shared/agent/usage'
import { runInTask } from '../task/runningTasks'
import { noTools, scriptedNodes, scriptedProvider, scriptedServices } from '../testAgent'
import { withVerifiedBuild } from './withVerifiedBuild'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'build-'))
  writeFileSync(join(folder, 'package.json'), '{"scripts":{"build":"node build.js"}}')
  // The thrown error makes `node build.js` exit with a failure until a repair overwrites this
  // file. Its text is what the tests look for in goals and results.
  writeFileSync(join(folder, 'build.js'), "throw new Error('no entry')")
})
afterEach(() => rmSync(folder, { recursive: true }))

const succeeded = { success: true, result: '好了', steps: [], tokenUsage: noUsage }

/** Each repair round runs the execute node once. */
async function verifyBuild(goal: string, repair = () => {}) {
  const goals: string[] = []
  const { nodes } = scriptedNodes({
    async execute(state) {
      goals.push(state.goal)
      repair()
      for (const step of state.plan) step.status = 'done'
      return { completedByLLM: true }
    },
  })
  const statuses: string[] = []
  const result = await runInTask({ taskId: 'built' }, (task) => {
    // Subscribes before the build check starts, so that no status change is missed.
    task.stream.onEvent((event) => {
      if (event.type === 'status_change') statuses.push(event.data.status)
    })
    const options = { workspacePath: folder, metadata: { mode: 'craft' } }
    const parts = {
      llmProvider: scriptedProvider(),
      toolRegistry: noTools,
      services: scriptedServices(nodes),
    }
    return withVerifiedBuild({ task, goal, options, ...parts }, succeeded)
  })
  return { result, goals, statuses }
}

// An empty script exits without an error, so the build passes after the first round and only one
// goal is recorded.
it('has a build repaired that the goal asks for, and tells the repairer what is wrong', async () => {
  const { result, goals, statuses } = await verifyBuild('改标题，然后运行构建', () =>
    writeFileSync(join(folder, 'build.js'), ''),
  )
  expect(result).toEqual({ ...succeeded, buildVerified: true })
  expect(goals).toHaveLength(1)
  expect(goals[0]).toContain('no entry')
  expect(statuses.at(-1)).toBe('completed')
})

// The default `repair` changes nothing, so the build keeps failing. The task still counts as
// successful; only `buildVerified` and `buildError` show the failure.
it('gives up after two rounds and hands over the error', async () => {
  const { result, goals } = await verifyBuild('改标题，然后运行构建')
  expect(goals).toHaveLength(2)
  expect(result).toMatchObject({ success: true, buildVerified: false })
  expect(result.buildError).toContain('no entry')
})

// The folder holds the same broken script, so a build would have failed and led to a recorded
// repair goal.
it('builds nothing that nobody asked for', async () => {
  const { goals, statuses } = await verifyBuild('改标题')
  expect([goals, statuses]).toEqual([[], []])
})
