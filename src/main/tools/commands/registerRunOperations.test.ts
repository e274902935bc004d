/*
 * Registers the handlers on a real Bridge and dispatches `run.execute` to them, so the lines run
 * in a real shell and change real files in a temporary folder. Only the message box is replaced,
 * and its answers decide whether a line that needs consent runs.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import type { RunAnswer } from '../../../shared/hostApi/run'
import { homeFolder } from '../../base/program/appFolders'
import { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'
import { registerRunOperations } from './registerRunOperations'

const folder = mkdtempSync(join(tmpdir(), 'run-'))
afterAll(() => rmSync(folder, { recursive: true }))
/**
 * The answer is the index of a button. The default 0 cancels, so a test that wants consent has to
 * queue a 1.
 */
const messageBox = vi.fn().mockResolvedValue(0)
const bridge = new Bridge()
registerRunOperations(bridge, { shell: { messageBox } })
const execute = (cwd: string, command: string) =>
  bridge.dispatch({} as ShellWindow, 'run.execute', [cwd, command])

test('runs a line exactly as the user wrote it, and returns the result', async () => {
  expect(await execute(folder, 'echo 1 | cat; echo 2 >&2')).toEqual({
    ...{ success: true, exitCode: 0, cwd: folder },
    stdout: expect.stringMatching(/^1\s*$/),
    stderr: expect.stringMatching(/^2\s*$/),
  })
  expect(await execute(folder, 'echo 1; exit 3')).toMatchObject({ success: false, exitCode: 3 })
  expect(await execute('', 'echo')).toMatchObject({ success: true, cwd: homeFolder() })
  // The input stays open, so that the command can wait for it.
  const waits =
    "process.stdin.on('end', () => process.exit(1)).resume(); setTimeout(() => process.exit(7), 200)"
  // Node would exit with 1 as soon as its input ended, so 7 shows that the input was still open
  // after 200 ms.
  expect(await execute(folder, `node -e "${waits}"`)).toMatchObject({ exitCode: 7 })
  // In another folder, the command could cause damage.
  expect(await execute(join(folder, 'gone'), 'echo')).toMatchObject({ success: false, exitCode: 1 })
})

test('asks for consent if something can’t be restored', async () => {
  const file = join(folder, 'thesis.md')
  writeFileSync(file, 'x')
  expect(await execute(folder, 'rm thesis.md')).toMatchObject({ success: false })
  expect(existsSync(file)).toBe(true)
  messageBox.mockResolvedValueOnce(1)
  expect(await execute(folder, 'rm thesis.md')).toMatchObject({ success: true })
  expect(existsSync(file)).toBe(false)
})

test('stops a command with too much output as failed, and returns the beginning of the output', async () => {
  // 12,000,000 characters exceed the limit of 10 * 1024 * 1024 = 10,485,760, and `head` makes the
  // line end even if nothing stops it.
  const answer = await execute(folder, 'yes | head -c 12000000')
  expect(answer).toMatchObject({ success: false, exitCode: expect.any(String) })
  expect((answer as RunAnswer).stdout).toHaveLength(10 * 1024 * 1024)
})
