/*
 * Sends small workflows to the program through its page and checks the recorded runs and their
 * effects on real files. One helper builds and starts a workflow and gives its run id, the other
 * waits until that run has ended. Between the two, a test can answer a dialog or cancel the run.
 * The folder, page, program and model service are set up once and shared by the tests.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { isProcessAlive } from '../src/main/base/processes/processTree'
import type { WorkflowNode, WorkflowRun } from '../src/shared/hostApi/workflow'
import { folder, models, page, program, startChat } from './startChat'

startChat()

/**
 * Puts the given nodes in a line between a start and an end node and returns the run id. If the
 * start is refused, it returns the error text instead, so a failed comparison or wait further on
 * may come from here.
 */
const begin = (nodes: Partial<WorkflowNode>[]) =>
  page.evaluate(
    async (nodes, workspacePath) => {
      // Ids follow the position: with three given nodes, n0 is the start, n1 to n3 are the given
      // ones and n4 is the end. Tests rely on this when they look up node states, and should not
      // set ids themselves, because the edges are built from the positions.
      const line = [{ type: 'start' }, ...nodes, { type: 'end' }].map((node, at) => ({
        ...{ id: `n${at}`, label: `步骤 ${at}`, ...node },
        type: node.type ?? '',
      }))
      // After the slice, index 0 belongs to n1, so e0 leads from n0 to n1.
      const edges = line.slice(1).map(({ id }, at) => ({ id: `e${at}`, source: `n${at}`, target: id }))
      const definition = { id: 'w', name: 'W', entryNodeId: 'n0', nodes: line, edges }
      const answer = await hostApi.workflow.execute(definition, {}, { workspacePath })
      return answer.success ? answer.runId : answer.error
    },
    nodes,
    folder,
  )

/**
 * A failed or cancelled run also counts as ended, since only the completion time is awaited. The
 * run is fetched once more at the end because the poll gives back no value.
 */
async function ended(runId: string): Promise<WorkflowRun> {
  const look = () => page.evaluate((id) => hostApi.workflow.getRun(id), runId)
  await expect
    .poll(async () => (await look()) as { run?: WorkflowRun }, { timeout: 20_000 })
    .toMatchObject({
      run: { completedAt: expect.any(String) },
    })
  return ((await look()) as { run: WorkflowRun }).run
}

test('a workflow uses the connected model, runs code and tools, and its changes can be undone', async () => {
  const file = join(folder, 'weather.txt')
  models.play(() => ({ text: '晴天' }))
  // Reads the model's answer under the output key of the node before it.
  const write = `require('fs').writeFileSync('weather.txt', variables.weather.response); console.log('written')`
  const run = await ended(
    await begin([
      { type: 'llm_call', config: { prompt: '天气？' }, outputKey: 'weather' },
      { type: 'code_exec', config: { code: write }, outputKey: 'code' },
      { type: 'tool_call', config: { toolName: 'file-read', parameters: { path: 'weather.txt' } } },
    ]),
  )
  expect(run).toMatchObject({ status: 'completed', variables: { code: { result: 'written' } } })
  // n3 is the node that reads the file, so the text went from the model through the code to the
  // disk and back.
  expect(JSON.stringify(run.nodeStates.n3)).toContain('晴天')
  expect(readFileSync(file, 'utf8')).toBe('晴天')

  const { changes } = run.variables.code as { changes: { filePath: string; backupId: string }[] }
  await page.evaluate((changes) => hostApi.agent.undoChanges(changes), changes)
  // The file did not exist before the run, so undoing its creation removes it.
  expect(existsSync(file)).toBe(false)
})

test('a workflow asks before it deletes files, and reports failures and cancellation', async () => {
  const file = join(folder, 'kept.txt')
  writeFileSync(file, 'x')
  const deletion = {
    type: 'tool_call',
    config: { toolName: 'file-delete', parameters: { path: 'kept.txt' } },
  }
  // This returns while the run is still waiting for an answer; otherwise the dialog could never be
  // clicked.
  const refused = await begin([deletion])
  await page.locator('.host-dialog button::-p-text(取消)').click()
  expect(await ended(refused)).toMatchObject({ status: 'failed', error: expect.stringContaining('kept.txt') })
  expect(existsSync(file)).toBe(true)

  const outside = join(program.home, 'outside.txt')
  writeFileSync(outside, 'x')
  const command = { command: `rm '${outside}'` }
  const allowed = await begin([
    { type: 'tool_call', config: { toolName: 'shell-exec', parameters: command } },
  ])
  await page.locator('.host-dialog button::-p-text(运行)').click()
  expect(await ended(allowed)).toMatchObject({ status: 'completed' })
  expect(existsSync(outside)).toBe(false)

  const failed = await ended(
    await begin([{ type: 'code_exec', config: { code: 'throw new Error("no luck")' } }]),
  )
  expect(failed).toMatchObject({ status: 'failed', error: expect.stringContaining('no luck') })

  // The timer keeps the process alive for 100 seconds, far longer than the polls below wait, so it
  // can only be gone in time if the cancellation ended it.
  const code = `require('fs').writeFileSync('pid', String(process.pid)); setTimeout(() => {}, 100_000)`
  const cancelled = await begin([{ type: 'code_exec', config: { code } }])
  const pidFile = join(folder, 'pid')
  const isRunning = () => existsSync(pidFile) && isProcessAlive(Number(readFileSync(pidFile, 'utf8')))
  // Cancelling before the process exists would let the last check pass without proving anything.
  await expect.poll(isRunning, { timeout: 10_000 }).toBe(true)
  await page.evaluate((id) => hostApi.workflow.cancel(id), cancelled)
  expect(await ended(cancelled)).toMatchObject({
    status: 'cancelled',
    nodeStates: { n1: { status: 'failed' } },
  })
  // The pid file is still there, so false now means that the process itself has ended.
  await expect.poll(isRunning, { timeout: 10_000 }).toBe(false)
})
