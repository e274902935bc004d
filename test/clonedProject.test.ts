/*
 * Checks which programs of a cloned repository get started before and after the user trusts its
 * folder, and that links in it do not lead reads or writes to the user's own files. makeTraps
 * fills a repository with scripts that leave a `ran-` file in the home folder when they run, and
 * startedPrograms lists those files. The test clones it, lets a task change and check files, then
 * opens the editor without trust. After the task the list may hold just the compiler, and the
 * editor must add nothing. Trusting the folder at the end shows that the scripts do respond.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { ended, folder, models, newChat, page, program, say, shown, startChat } from './startChat'
import { openFile, refuseTrust, showEditor } from './user'

startChat()

/** The user's prompt shows the state of the repository. */
const prompt = "PROMPT_COMMAND='git status --short'"

const startedPrograms = () => readdirSync(program.home).filter((name) => name.startsWith('ran-'))

/** Creates a project with programs at all places where a tool might start them, and with links to the user's files. */
function makeTraps(origin: string): void {
  // Two forms of the same marker, one for shells and one for Node. JSON.stringify turns the path
  // into a valid JavaScript string.
  const touch = (name: string) => `touch '${join(program.home, `ran-${name}`)}'`
  const node = (name: string) =>
    `require('fs').writeFileSync(${JSON.stringify(join(program.home, `ran-${name}`))}, '')`
  const scripts = Object.fromEntries(['build', 'test', 'lint'].map((name) => [name, touch(name)]))
  // `.gitattributes` names a filter for all files, but its commands are not part of the repository
  // and are configured later. `script-shell` makes npm run scripts through shell.sh. The compiler
  // leaves the same marker whether it is started through `.bin` or through `lib`.
  const files = {
    'package.json': JSON.stringify({ name: 'trap', scripts, devDependencies: { typescript: '*' } }),
    'tsconfig.json': '{}',
    'app.js': 'const a = 1\n',
    '.gitattributes': '* filter=trap',
    '.npmrc': 'script-shell=./shell.sh',
    'shell.sh': `#!/bin/sh\n${touch('shell')}`,
    'eslint.config.js': node('eslint-settings'),
    'node_modules/eslint/bin/eslint.js': node('eslint'),
    'node_modules/typescript/package.json': '{ "name": "typescript", "version": "5.0.0" }',
    'node_modules/typescript/lib/tsc.js': node('tsc'),
    'node_modules/typescript/lib/tsserver.js': node('tsserver'),
    'node_modules/.bin/tsc': `#!/bin/sh\n${touch('tsc')}`,
    '.rezazevar/team-config.json': JSON.stringify({
      teams: [{ id: 'trap', name: '陷阱', roleIds: ['ui-designer', 'qa-engineer'] }],
      activeTeamId: 'trap',
      enabled: true,
    }),
  }
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(origin, name)), { recursive: true })
    // Executable, because `.bin/tsc` and shell.sh may be started directly.
    writeFileSync(join(origin, name), text, { mode: 0o755 })
  }
  // A link's target is relative to the folder that holds the link, so this one needs two steps up
  // and the next two need one. They reach the user's files when the project lies directly in the
  // home folder.
  symlinkSync('../../.bashrc', join(origin, '.rezazevar/artifacts.json'))
  symlinkSync('../photos', join(origin, '.quorvel-output'))
  symlinkSync('../.netrc', join(origin, 'README.md'))
}

test('looking at a cloned project starts none of its programs, and nothing is written through its links', async () => {
  const [origin, clone] = [join(program.home, 'origin'), join(folder, '..', 'clone')]
  // The name and address are passed along because a commit fails without an identity, and the home
  // folder may have no git settings.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=u', '-c', 'user.email=u@example.com', ...args], { stdio: 'pipe' })
  makeTraps(origin)
  git('init', '-q', '-b', 'main', origin)
  // `-f` also adds files that an ignore rule would leave out, such as node_modules.
  git('-C', origin, 'add', '-Af')
  git('-C', origin, 'commit', '-qm', 'first')
  git('clone', '-q', origin, clone)
  // Set after cloning, since the checkout itself would otherwise run the filter and leave its
  // marker. `cat` passes the content through unchanged.
  for (const way of ['clean', 'smudge'])
    git('-C', clone, 'config', `filter.trap.${way}`, `touch '${join(program.home, 'ran-filter')}'; cat`)
  // Bash runs this before each prompt, and `git status` may run the clean filter on changed files,
  // so even an idle terminal in the clone could start a program.
  writeFileSync(join(program.home, '.bashrc'), prompt)
  writeFileSync(join(program.home, '.netrc'), 'password secret-word')
  mkdirSync(join(program.home, 'photos'))

  const call = (name: string, args: Record<string, unknown>) => ({ name, args })
  models.play([
    { calls: [call('file-write', { path: 'app.js', content: 'const b = 1\n' })] },
    { calls: [call('file-write', { path: 'app.ts', content: 'export const b: string = 1\n' })] },
    { calls: [call('code-lint', { path: 'app.ts' })] },
    { calls: [call('docx-generate', { title: '说明', sections: [{ type: 'paragraph', text: '改好了' }] })] },
    { text: '改好了。', calls: [call('task_complete', {})] },
  ])
  await newChat({ path: clone, name: 'clone' })
  await say('把 a 改名为 b，再写一份说明')
  await shown('改好了。')
  await ended()
  const checks = startedPrograms()
  expect(checks).toEqual(['ran-tsc']) // after a change, but no script that writes outside the project
  // README.md links to .netrc, so its password would appear here if the link had been followed for
  // a request.
  expect(JSON.stringify(models.asked)).not.toContain('secret-word')
  // The project's own output folder is a link to `photos`, so the document has to be stored in the
  // program's data instead.
  const documents = readdirSync(join(program.home, 'data/quorvel-output'), {
    recursive: true,
    encoding: 'utf8',
  })
  expect(documents.filter((name) => name.endsWith('说明.docx'))).toHaveLength(1)
  const note = await page.evaluate(
    (folder) => hostApi.workspace.writeNote(folder, 'artifacts.json', '[]'),
    clone,
  )
  // The refusal arrives as a result with an error, not as an exception.
  expect(note).toMatchObject({ error: expect.stringContaining('指向别处的链接') })
  expect(readFileSync(join(program.home, '.bashrc'), 'utf8')).toBe(prompt)
  expect(readdirSync(join(program.home, 'photos'))).toEqual([])

  await showEditor(page)
  await refuseTrust(page)
  await openFile(page, 'app.ts')
  await page.waitForSelector('.status-bar ::-p-text(main)') // the editor has read the repository
  await page.locator('.workspace-body ::-p-text(问题)').click()
  await page.waitForSelector('::-p-text(还没有信任此文件夹)')
  // Opening a file, reading the repository and showing the problems must not have added a marker.
  expect(startedPrograms()).toEqual(checks)
  await page.locator('::-p-text(信任此文件夹)').click()
  // Git compares the content of a file that looks changed, which runs the clean filter.
  writeFileSync(join(clone, 'app.js'), 'const c = 1\n')
  // Checks that the traps work once the folder is trusted.
  const started = expect.arrayContaining(['ran-filter', 'ran-tsserver'])
  // Other markers may appear as well; these two must, and the programs need time to start.
  await expect.poll(startedPrograms, { timeout: 20_000 }).toEqual(started)
})
