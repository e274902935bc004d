import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { callEffects } from './callEffects'

const isReadOnlyCommand = (line: string) =>
  callEffects(line, { folder: tmpdir(), workspace: tmpdir() }).isReadOnlyCommand

it.each([
  'ls -la',
  'cd src && cat a.ts | head -20',
  "sed -n '1,80p' a.ts",
  'git status && git log --oneline',
  'git branch -a',
  'node -v; npm ls react',
])('%s only displays something', (line) => expect(isReadOnlyCommand(line)).toBe(true))

it.each([
  'ls > files.txt',
  'sed -i s/a/b/ a.ts',
  'git branch new',
  'npm test',
  'node check.js',
  'cat a.ts && npm run build',
  'curl localhost:3000',
  'ping -c1 example.com',
])('%s has other effects than displaying something', (line) => expect(isReadOnlyCommand(line)).toBe(false))

it.each([
  "yq -y -i '.a=5' 配置.yaml",
  'find . -type f -empty -delete',
  'find . -name a -fprint found.txt',
  'fd a -x touch',
  'tree -o tree.txt',
  '[[ $(rm -rf src) ]]',
  'while (( $(rm a) )); do ls; done',
])('%s could write files, so they are backed up before', (line) => {
  const effects = callEffects(line, { folder: tmpdir(), workspace: tmpdir() })
  expect(effects).toMatchObject({ canWriteAnything: true, isReadOnlyCommand: false })
})

it.each<[string, boolean]>([
  ["sed -i 's/a/b/' a.ts 2>/dev/null && cat a.ts", true],
  ['cd src && rm old.ts', true],
  ['git checkout -- a.ts', true],
  ['echo 1 > a.txt', true],
  ['cp a.txt /mnt/usb/', false],
  ['git commit -m x', false],
  ['node send.js a.txt', false],
  ['unknown-program a.txt b.txt', false],
  ["perl -e 'system(1)'", false],
])('%s can only change files in the workspace: %s', (line, expected) => {
  const folder = '/home/u/project'
  expect(callEffects(line, { folder, workspace: folder }).onlyChangesFiles).toBe(expected)
})

it.each([
  ['sleep 20; sed -i s/a/b/ a.txt', true],
  ['mv a.txt b && rm -rf old/*', true],
  ['python3 convert.py a.txt', false],
  ['sort a.txt | xargs rm', false],
  ['rm "$file"', false],
  ['patch -p1 < a.diff', false],
])('whether %s changes only the files that it names: %s', (line, expected) => {
  expect(callEffects(line, { folder: tmpdir(), workspace: tmpdir() }).changesOnlyNamed).toBe(expected)
})

it.each([
  ["find . -name '*.log' -delete", ['**/*.log']],
  ['find web -type f -exec rm {} +', ['web/**']],
  ['rm -rf dist; rm a.txt', ['dist', 'a.txt']],
])('%s deletes %j', (line, expected) => {
  const folder = join(tmpdir(), 'none')
  expect(callEffects(line, { folder, workspace: folder }).removes).toEqual(
    expected.map((name) => join(folder, name)),
  )
})
