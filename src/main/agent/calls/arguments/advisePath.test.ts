/*
 * Runs `advisePath` on a real temporary project to check which file it picks for a missing path,
 * and that the check command in its guidance works in a shell.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { advisePath } from './advisePath'

let folder: string
const at = (name: string) => join(folder, name)
beforeAll(() => {
  // The quote and `$(x)` in the name would break a command that doesn't quote its path. The real
  // path is needed because results are compared as exact strings.
  folder = realpathSync(mkdtempSync(join(tmpdir(), "advice '$(x)-")))
  for (const name of ['web', 'api']) mkdirSync(at(name))
  writeFileSync(at('package.json'), '{}')
  // The raw tab makes this file invalid JSON, so it outscores the valid one in the root.
  writeFileSync(at('web/package.json'), '{"name": "a\tb"}')
  for (const name of ['web', 'api']) writeFileSync(at(`${name}/start.js`), '')
})
afterAll(() => rmSync(folder, { recursive: true }))

const error =
  'npm error JSON.parse Invalid package.json: JSONParseError: Bad control character in string literal in JSON at position 11 while parsing near "{\\"name\\": \\"a\\tb\\"}"'

it('leads from the logs of npm to the file that is broken, with a check that runs', async () => {
  const advice = await advisePath('/home/amy/.npm/_logs/package.json', folder, error)
  expect(advice?.path).toBe(at('web/package.json'))
  const command = /node -e .*(?=。报错上下文)/.exec(advice?.guidance ?? '')?.[0] ?? ''
  expect(() => execFileSync('sh', ['-c', command], { stdio: 'pipe' })).toThrow(/control character/)
})

// The root `package.json` exists, so it gets no advice despite the error text.
it.each([
  ['start.js', 'at run (/srv/api/start.js:1:2)', 'api/start.js'],
  ['start.js', '', undefined],
  ['package.json', 'at x (/srv/web/package.json:1:2)', undefined],
  ['we/start.js', '', 'web/start.js'],
])('%s with %j is %s', async (name, text, file) => {
  expect((await advisePath(at(name), folder, text))?.path).toBe(file && at(file))
})
