/*
 * Runs real commands through runCommand in one temporary workspace and checks both the outcome and
 * what happened on disk. The tests share this workspace and depend on their order: `src` has to be
 * gone before it is created again, and the folder `web` from one case is entered by later ones.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { USER_SHELL } from '../../base/processes/userShell'
import { runCommand } from './runCommand'
import type { AskConsent, Command } from './types'

const workspace = mkdtempSync(join(tmpdir(), 'command-'))
const source = join(workspace, 'src')
const place = { folder: workspace, workspace }
const code = "require('fs').rmSync('src', { recursive: true })"
beforeAll(() => writeFileSync(join(workspace, 'clean.js'), code))
afterAll(() => rmSync(workspace, { recursive: true }))

/**
 * The arguments of the second command don't show that it deletes anything, so it carries the text
 * of `clean.js` in `code`.
 */
const deletions: Command[] = ['rm -r src', { program: process.execPath, args: ['clean.js'], code }]

it.each(deletions)('runs a command that could delete something only with consent: %o', async (command) => {
  mkdirSync(source)
  writeFileSync(join(source, 'a.ts'), 'x')
  const askConsent = vi.fn<AskConsent>().mockResolvedValueOnce(false).mockResolvedValueOnce(true)
  const refused = await runCommand({ command, place, askConsent })
  expect(refused).toMatchObject({ kind: 'refused', by: 'user', error: askConsent.mock.lastCall?.[0].reason })
  expect(existsSync(source)).toBe(true)
  expect(await runCommand({ command, place, askConsent })).toMatchObject({ kind: 'exited', exitCode: 0 })
  expect(existsSync(source)).toBe(false)
})

it('doesn’t ask about commands that are refused or harmless', async () => {
  const askConsent = vi.fn<AskConsent>()
  const run = async (command: string) => (await runCommand({ command, place, askConsent })).kind
  mkdirSync(source)
  // `touch /opt/x` leaves the workspace, so the whole line is refused before `rm -r src` can lead
  // to a question.
  expect([await run('rm -r src; touch /opt/x'), await run('ls')]).toEqual(['refused', 'exited'])
  expect(askConsent).not.toHaveBeenCalled()
})

// `||` and `&&` bind equally, so `app` is created after the first `cd` fails, and then entered. A
// `cd` in parentheses only affects its subshell.
it.each([
  ['mkdir web && cd web', 'web'],
  ['cd web && exit 3', 'web'],
  ['cd missing; true', '.'],
  ['cd app || mkdir app && cd app', 'app'],
  ['cd "$(dirname web/x)"; exit 0 # done', 'web'],
  ['(cd web); pushd web > /dev/null; popd > /dev/null', '.'],
  ["trap 'true' EXIT; cd web", 'web'],
])('the next command after %s runs in %s', async (command, folder) => {
  const { finalFolder } = await runCommand({ command, place, askConsent: null })
  expect(finalFolder).toBe(join(workspace, folder))
})

// A pipe normally returns the code of its last command, so `tail` hides the 3. `yes` ends because
// `head` closes the pipe, which doesn't count as a failure.
it.skipIf(!/\/(?:ba|z)sh$/.test(USER_SHELL)).each<[string, number | undefined]>([
  ['(echo lost; exit 3) | tail -5', 3],
  ['echo kept | tail -5', undefined],
  ['yes | head -1', undefined],
])('returns the exit code of a failed command before a pipe: %s', async (command, exitCodeBeforePipe) => {
  const outcome = await runCommand({ command, place, askConsent: null })
  expect(outcome).toMatchObject({ kind: 'exited', exitCode: 0 })
  expect('exitCodeBeforePipe' in outcome ? outcome.exitCodeBeforePipe : undefined).toBe(exitCodeBeforePipe)
})

it('forwards the output while the command runs', async () => {
  const stop = new AbortController()
  // The line would sleep for a minute, so only output that is forwarded early can abort it.
  const outcome = await runCommand({
    ...{ command: 'echo ready; sleep 60', place, askConsent: null, signal: stop.signal },
    onOutput: (text) => text === 'ready\n' && stop.abort(),
  })
  expect(outcome).toMatchObject({ kind: 'stopped', by: 'abort', stdout: 'ready\n' })
})
