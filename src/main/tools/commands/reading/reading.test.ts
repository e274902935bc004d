import { homedir } from 'node:os'
import { expect, it } from 'vitest'
import { collectCdTargets, extractCommandFinalCwd } from './finalFolder'
import { readCommands } from './readCommands'
import { commandLine } from './ShellCommand'

it.each([
  ['cd a && cd ../b; cd -', '/w/b'],
  ['cd "My App" && npm test', '/w/My App'],
  ["cd 'My App'/web", '/w/My App/web'],
  ['cd ~', '/w'],
  ['cd ~/x', `${homedir()}/x`],
  ['cd $HOME/x', `${homedir()}/x`],
  ['cd /a/../b\ncd c', '/b/c'],
  ['(cd a && ls)', '/w'],
  ['cd a; cd b && npm start & cd c', '/w/a/c'],
  ['(cd a; ls) & cd b', '/w/b'],
  ['bash -c "cd a"', '/w'],
  ['echo "cd a"', '/w'],
  ['cd "$PROJECT"', '/w'],
])('%s leads to %s', (command, folder) => {
  expect(extractCommandFinalCwd(readCommands(command, '/w'), '/w')).toBe(folder)
})

it('collects the full paths that a command changes to', () => {
  expect(collectCdTargets(readCommands('cd a && cd "/b c" && cd ~ ; cd ~/d', '/w'))).toEqual([
    '/b c',
    `${homedir()}/d`,
  ])
})

it('reads commands of the Windows shell', () => {
  const line = 'cd /d "My Project" & rd /s /q src\\x && del %USERPROFILE%\\a ^& b'
  expect(readCommands(line, '/w', { dialect: 'cmd' }).map(commandLine)).toEqual([
    'cd /d My Project',
    'rd /s /q src\\x',
    `del ${homedir()}\\a & b`,
  ])
})

it.each([
  '"open',
  "'open",
  '$(open',
  '${open',
  '`open',
  'a << END',
  'a <<',
  '$',
  '\\',
  ')))',
  '\u00a0',
  '<(',
  'sh << E\nsh\nE',
])('reads the broken command %s to its end', (command) => {
  expect(() => readCommands(command, '/w')).not.toThrow()
})
