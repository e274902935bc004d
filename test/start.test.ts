/*
 * Starts, ends and restarts the program to check what survives in its home folder. Most tests put
 * the running program into a shared variable, from which it is discarded after each test; a
 * restart passes on the old home folder and replaces the variable. One test launches the process
 * directly and removes its folder itself. The last one starts nothing and reads the built entry
 * file, so a build must exist.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { launch, Program, removeFolder, startAgain } from './program'
import { register } from './user'

let program: Program | undefined
afterEach(() => program?.discard())

test('a new user registers, and finds all data after a restart', async () => {
  program = await Program.start()
  await register(program.page)
  await program.page.evaluate(() => hostApi.menu.updateState({}))
  await program.quit()

  program = await Program.start({ home: program.home })
  await program.page.waitForSelector('.app-container')
  // The absence of a password field shows that the session was restored, not just the account.
  expect(await program.page.$('[autocomplete="current-password"]')).toBeNull()
})

test('changes just before quitting from the menu are saved', async () => {
  program = await Program.start()
  await register(program.page)
  await program.page.waitForSelector('.sidebar')
  // Control stays down for both keys, so that quitting follows the change of the sidebar without a
  // pause in which it could be saved at leisure.
  await program.page.keyboard.down('Control')
  await program.page.keyboard.press('b')
  program.page.keyboard.press('q').catch(() => {}) // the page closes while the key is pressed
  // The next start uses the same home folder and would only find the running program if this one
  // had not ended.
  await program.ended()

  program = await Program.start({ home: program.home })
  await program.page.waitForSelector('.app-container')
  expect(await program.page.$('.sidebar')).toBeNull()
})

test('after a kill at any moment, the program starts with all stored data, and moves damaged files aside', async () => {
  program = await Program.start()
  await register(program.page)
  const stored = { id: 'note-1', text: '还在' }
  // A kill leaves no time for saving on exit, so the record must be on disk as soon as this call
  // has resolved.
  await program.page.evaluate((record) => hostApi.database.create('notes', record), stored)
  await program.kill()
  const { home } = program
  const recent = join(home, 'data/recent-workspaces.json')
  // Broken off in the middle of a string, as by an interrupted write, so it can't be parsed as
  // JSON.
  writeFileSync(recent, '[{"path": "/hal')

  program = await Program.start({ home })
  await program.page.waitForSelector('.app-container')
  expect(await program.page.evaluate(() => hostApi.database.findById('notes', 'note-1'))).toMatchObject(
    stored,
  )
  await program.page.evaluate(() => hostApi.workspace.addRecent('/tmp', 'tmp'))
  // The array must match in length too: the list started empty after the damage and holds just the
  // new folder.
  expect(await program.page.evaluate(() => hostApi.workspace.getRecent())).toMatchObject([{ path: '/tmp' }])
  expect(
    readdirSync(join(home, 'data')).some((name) => name.startsWith('recent-workspaces.json.corrupt-')),
  ).toBe(true)
  expect(readFileSync(join(home, 'data/logs/startup-errors.log'), 'utf8')).toContain('recent-workspaces.json')
})

test.skipIf(process.platform === 'win32')(
  'the program starts after a crash, even if the host name has changed',
  async () => {
    const home = mkdtempSync(join(tmpdir(), 'quorvel-'))
    mkdirSync(join(home, 'data/browser'), { recursive: true })
    // Chromium marks a profile in use with a link to host name and process id, here `former-name`
    // and 4711. The link's target needn't exist. With a foreign host name, Chromium can't check
    // whether that process is still alive and would refuse the profile.
    symlinkSync('former-name-4711', join(home, 'data/browser/SingletonLock'))
    program = await Program.start({ home })
  },
)

test('a second start shows the window of the first one and exits', async () => {
  program = await Program.start()
  const second = await startAgain(program.home)
  expect(second.exitCode).toBe(0)
  expect(second.output).toContain('已经在运行')
})

test.skipIf(process.platform === 'win32')(
  'ending the program while its window opens reports no error',
  async () => {
    const home = mkdtempSync(join(tmpdir(), 'quorvel-'))
    const { child, output } = launch(home)
    // Chromium writes this file when its debugging port opens, so the signal comes while the
    // browser is already up.
    await expect.poll(() => existsSync(join(home, 'data/browser/DevToolsActivePort'))).toBe(true)
    child.kill('SIGTERM')
    // The listener is added in the same step as the signal is sent, so the exit can't be missed. A
    // process that dies from the signal itself has the code null; 0 requires that the program
    // handles it.
    const exitCode = await new Promise((ended) => child.once('exit', ended))
    expect(exitCode, output()).toBe(0)
    await removeFolder(home)
  },
)

test('the version check runs before anything that an old Node can’t load', () => {
  const entry = readFileSync('out/main/index.js', 'utf8')
  expect(entry).toContain('process.versions.node')
  // Static imports are loaded before the first statement of a module, so a version check in the
  // same file would come too late. A line starting with `import(` passes, one starting with
  // `import fs` fails. The word `await` is forbidden everywhere in the file.
  expect(entry).not.toMatch(/^import\b[^(]|\bawait\b/m)
})
