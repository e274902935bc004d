/*
 * Checks which shell commands and file deletions isDestructive holds back for consent, using one
 * task whose goal names a file to delete.
 */
import { expect, it } from 'vitest'
import { isDestructive } from './deletionGuard'

/**
 * The goal asks for old.ts to go, which frees src/old.ts but not main.ts. The workspace lies under
 * /tmp, which alone must not make its files temporary.
 */
const task = { goal: '删除 old.ts，然后整理项目', workspacePath: '/tmp/project' }

it.each([
  ['rm -rf src', true],
  ['cd src && sudo rm a.ts', true],
  ['bash -c "rm -r src"', true],
  ['find . -name "*.ts" -delete', true],
  ['git reset --hard HEAD~1', true],
  ['node -e "fs.rmSync(\'src\', {recursive: true})"', true],
  ['del /s src', true],
  ['rm -rf node_modules dist', false],
  ['rm -rf node_modules && rm -rf src', true],
  ['docker run --rm image', false],
  ['npm run format && npm test', false],
])('the command %s waits for consent: %s', (command, waits) => {
  expect(isDestructive('shell-exec', { command }, task)).toBe(waits)
})

it.each([
  ['main.ts', true],
  ['/tmp/project/main.ts', true],
  ['src/old.ts', false],
  ['/tmp/project/.cache/a', false],
  ['/tmp/project/a.swp', false],
])('the deletion of %s waits for consent: %s', (path, waits) => {
  expect(isDestructive('file-delete', { path }, task)).toBe(waits)
})
