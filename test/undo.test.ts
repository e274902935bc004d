/*
 * Ends the program in the middle of a shell command, by force and in the regular way, and checks
 * that the command's changes can still be undone after a restart. A snapshot of the folder is
 * compared before the command, after the end and after the undo.
 */
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { folder, models, newChat, page, press, program, restart, say, shown, startChat } from './startChat'

startChat()

/** Returns each file with its permissions, time and content. */
function tree(place: string): string[] {
  return readdirSync(place, { recursive: true, encoding: 'utf8' })
    .filter((name) => !name.startsWith('.'))
    .map((name) => {
      // The time is left out for folders, since restoring the files in them changes it. For files
      // it must be restored as well, to the millisecond.
      const path = join(place, name)
      const { mode, mtimeMs } = statSync(path)
      return statSync(path).isDirectory()
        ? `${name} ${mode}`
        : `${name} ${mode} ${Math.round(mtimeMs)} ${readFileSync(path, 'utf8')}`
    })
    .toSorted()
}

test.each(['kill', 'quit'] as const)(
  'after a %s during a command, its changes are listed and can be undone',
  async (end) => {
    const place = join(folder, end)
    mkdirSync(join(place, 'photos'), { recursive: true })
    for (const name of ['一.md', '二.md', 'photos/a.jpg', 'photos/b.jpg'])
      writeFileSync(join(place, name), `${name} 的内容\n`)
    const before = tree(place)
    // Four files change: one is overwritten, one deleted and two moved, hence the 4 in the dialog.
    // The output of `echo ok` signals that this is done, and the sleep keeps the command running
    // until the program ends, before the last `rm`.
    const command = 'echo > 一.md; rm 二.md; mkdir 2024; mv photos/*.jpg 2024/; echo ok; sleep 60; rm -r 2024'
    models.play([{ calls: [{ name: 'shell-exec', args: { command } }] }])
    await newChat({ path: place, name: end })
    await say('整理这个文件夹')
    await press('允许执行')
    await page.waitForSelector('.tool-output')
    await program[end]()
    // Without this check, the final comparison would also succeed if the command had changed
    // nothing.
    expect(tree(place)).not.toEqual(before)
    await restart()
    await press('改动')
    await press('全部撤销')
    await page.locator('dialog ::-p-text(撤销 4 个)').click()
    await shown('已撤销')
    expect(tree(place)).toEqual(before)
  },
)
