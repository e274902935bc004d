import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { claimInstance } from './singleInstance'
import { startTestProcess } from '../processes/testProcess'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'instance-'))
  process.env.QUORVEL_USER_DATA = folder
})
afterEach(() => {
  delete process.env.QUORVEL_USER_DATA
  rmSync(folder, { recursive: true, force: true })
})

it('only one of several programs starts, learns about the others, and frees the folder when it ends', async () => {
  const shown = vi.fn<() => string>(() => 'here')
  const printed = vi.fn<(text: string) => void>()
  const claims = await Promise.all(Array.from({ length: 5 }, () => claimInstance(shown, printed)))
  const first = claims.find(Boolean)
  expect(claims.filter(Boolean)).toHaveLength(1)
  await vi.waitFor(() => expect(shown).toHaveBeenCalledTimes(4))
  expect(printed.mock.calls).toEqual(Array(4).fill(['here']))

  first?.beginEnding()
  const successor = claimInstance(shown, printed)
  expect(await Promise.race([successor, wait(200)])).toBeUndefined()
  await first?.release()
  await (await successor)!.release()

  const next = await claimInstance(shown)
  expect(next).toBeDefined()
  await next?.release()
})

it('starts again after a killed program, even if several start at once', async () => {
  const killed = startTestProcess(`
    const { claimInstance } = await load('base/program/singleInstance')
    console.log(await claimInstance(() => '') ? 'running' : 'second')
    setInterval(() => {}, 1000)`)
  const said = await new Promise((resolve) => killed.stdout?.once('data', (text) => resolve(String(text))))
  expect(said).toBe('running\n')
  expect(await claimInstance(() => '')).toBeUndefined()
  killed.kill('SIGKILL')
  await new Promise((resolve) => killed.once('close', resolve))

  const claims = await Promise.all(Array.from({ length: 5 }, () => claimInstance(() => '')))
  expect(claims.filter(Boolean)).toHaveLength(1)
  await claims.find(Boolean)?.release()
})
