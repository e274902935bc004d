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
const messageBox = vi.fn().mockResolvedValue(0)
const bridge = new Bridge()
registerRunOperations(bridge, { shell: { messageBox }, keeps: undefined })
const execute = (cwd: string, command: string) =>
  bridge.dispatch({} as ShellWindow, 'run.execute', [cwd, command])

test('a line runs as the user wrote it, and tells how it ended', async () => {
  expect(await execute(folder, 'echo 1 | cat; echo 2 >&2')).toEqual({
    ...{ success: true, exitCode: 0, cwd: folder },
    stdout: expect.stringMatching(/^1\s*$/),
    stderr: expect.stringMatching(/^2\s*$/),
  })
  expect(await execute(folder, 'echo 1; exit 3')).toMatchObject({ success: false, exitCode: 3 })
  expect(await execute('', 'echo')).toMatchObject({ success: true, cwd: homeFolder() })
  // Its input stays open, so that it can wait for some.
  const waits =
    "process.stdin.on('end', () => process.exit(1)).resume(); setTimeout(() => process.exit(7), 200)"
  expect(await execute(folder, `node -e "${waits}"`)).toMatchObject({ exitCode: 7 })
  // Elsewhere it could do harm.
  expect(await execute(join(folder, 'gone'), 'echo')).toMatchObject({ success: false, exitCode: 1 })
})

test('what can’t be brought back goes only when the user agrees', async () => {
  const file = join(folder, 'thesis.md')
  writeFileSync(file, 'x')
  expect(await execute(folder, 'rm thesis.md')).toMatchObject({ success: false })
  expect(existsSync(file)).toBe(true)
  messageBox.mockResolvedValueOnce(1)
  expect(await execute(folder, 'rm thesis.md')).toMatchObject({ success: true })
  expect(existsSync(file)).toBe(false)
})

test('too much output ends a command, which has failed; its beginning is answered', async () => {
  const answer = await execute(folder, 'yes | head -c 12000000')
  expect(answer).toMatchObject({ success: false, exitCode: expect.any(String) })
  expect((answer as RunAnswer).stdout).toHaveLength(10 * 1024 * 1024)
})
