/*
 * Checks that a locked password store neither blocks the program nor loses data. A shell script
 * replaces the system's client for the store, and a file named `locked` makes it fail. One home
 * folder goes through three starts: unlocked, locked, and unlocked again after a retry. Something
 * is stored in each of the first two, and the last start must find both.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { ModelService } from './modelService'
import { Program } from './program'
import { chooseMode, connectModel, register, shownIn, signIn } from './user'

let program: Program | undefined
let models: ModelService | undefined
afterAll(async () => {
  await program?.discard()
  await models?.stop()
})

/** Stands in for the client of the system's credential store. A cancelled question looks like a missing entry. */
const secretTool = `#!/bin/sh
cd "$HOME"
test -e locked && exit 1
case $1 in
  store) cat > key ;;
  lookup) cat key 2>/dev/null || exit 1 ;;
esac
`

test.runIf(process.platform === 'linux')(
  'while the password store is locked, the program works, and afterwards everything stored is there',
  async () => {
    models = await ModelService.start()
    const home = mkdtempSync(join(tmpdir(), 'quorvel-'))
    mkdirSync(join(home, 'bin'))
    writeFileSync(join(home, 'bin/secret-tool'), secretTool, { mode: 0o755 })
    // The folder with the script comes first in PATH, so it is found before an installed client.
    // The bus address leads nowhere, which keeps the real store of the machine out of the test.
    const environment = {
      ...models.environment,
      DBUS_SESSION_BUS_ADDRESS: 'unix:path=/none',
      PATH: join(home, 'bin') + delimiter + process.env.PATH,
    }
    // Each start replaces the shared program, so the page of the previous one is no longer usable
    // and has to be assigned again.
    const start = async () => (program = await Program.start({ home, environment })).page
    let page = await start()
    await register(page)
    await page.evaluate(() => hostApi.protectedStorage.set('custom_model:1', 'stored'))
    await program!.quit()
    // Proves that the script was really used; without the key, locking it would test nothing.
    expect(existsSync(join(home, 'key'))).toBe(true)

    writeFileSync(join(home, 'locked'), '')
    page = await start()
    await shownIn(page, '密码保管处没有解锁', '.app-toast')
    // The stored session can't be read while the store is locked, so the user has to sign in
    // again.
    await signIn(page)
    await chooseMode(page, '对话')
    await connectModel(page)
    models.play([{ text: '照常回答。' }])
    await page.locator('.composer textarea').fill('还能用吗')
    await page.keyboard.press('Enter')
    await shownIn(page, '照常回答。')

    // Must come before the retry, which would otherwise fail again and leave the message in place.
    rmSync(join(home, 'locked'))
    await page.locator('::-p-text(再试一次)').click()
    await page.waitForSelector('.app-toast', { hidden: true })
    await program!.quit()
    page = await start()
    await shownIn(page, '照常回答。')
    const { entries } = await page.evaluate(() => hostApi.protectedStorage.getAll())
    // This value dates from before the lock, while the reply above was stored during it.
    expect(entries).toMatchObject({ 'custom_model:1': 'stored' })
  },
)
