import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { startProgram } from './childProcess'
import { isProcessAlive, killProcessTree } from './processTree'
import { endLeftoverPrograms } from './runningNotes'
import { startTestProcess } from './testProcess'

it('ends what a killed program has left running, also in the background, and nothing else', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'running-'))
  const [notes, file] = [join(folder, 'notes'), join(folder, 'pids')]
  const program = startTestProcess(`
    const { endLeftoverPrograms } = await load('base/processes/runningNotes')
    const { runProgram } = await load('base/processes/childProcess')
    await endLeftoverPrograms('${notes}')
    await runProgram('/bin/sh', ['-c', 'sleep 60 & echo $! >> ${file}'])
    await runProgram('/bin/sh', ['-c', 'echo $$ >> ${file}; sleep 60'])`)
  const pids = () => (existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n').map(Number) : [])
  const noted = () => existsSync(notes) && readdirSync(notes).length === pids().length && pids().length === 2
  await vi.waitFor(() => expect(noted()).toBe(true), { timeout: 30_000 })
  program.kill('SIGKILL')
  await vi.waitFor(() => expect(pids().map(isProcessAlive)).toEqual([true, false])) // it was killed at once
  const bystander = startProgram('sleep', ['60'])
  writeFileSync(join(notes, String(bystander.pid)), '1000') // as if the id had belonged to another process before

  await endLeftoverPrograms(notes)
  await vi.waitFor(() => expect(pids().filter(isProcessAlive)).toEqual([]))
  expect(isProcessAlive(bystander.pid)).toBe(true)
  await killProcessTree(bystander.pid)
  rmSync(folder, { recursive: true })
})
