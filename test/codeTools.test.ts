/*
 * Lets a scripted task check a TypeScript file, replace one method by its name and check again.
 * Then it compares the file on disk and the two check results that were sent back to the model.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { folder, models, newChat, page, say, startChat } from './startChat'

/** Language servers are started for each call, which takes long on a busy machine. */
const timeout = 150_000

startChat()

const file = (body: string) => `export class 计算器 {
  /** 两数之和。 */
  add(a: number, b: number): number {
    ${body}
  }

  sub(a: number, b: number) {
    return a - b
  }
}
`

test('a type error is reported until its method is replaced by name', { timeout }, async () => {
  const project = join(folder, '我的 项目')
  const path = join(project, '计算 器.ts')
  mkdirSync(project)
  writeFileSync(path, file('return `${a + b}`'))
  // Written without the indentation of the class, which the tool has to add for the file to match.
  const newString = 'add(a: number, b: number): number {\n  return a + b\n}'
  const lint = { calls: [{ name: 'code-lint', args: { path } }] }
  models.play([
    { calls: [{ name: 'file-read', args: { path } }] },
    lint,
    { calls: [{ name: 'replace-in-file', args: { filePath: path, symbol: 'add', newString } }] },
    lint,
    { text: '加法改好了。' },
  ])
  await newChat({ path: project, name: '我的 项目' })
  await say('修好加法')
  await page.waitForSelector('.chat ::-p-text(加法改好了。)', { timeout })

  expect(readFileSync(path, 'utf8')).toBe(file('return a + b'))
  // The last request repeats the whole conversation, so it holds both check results in order.
  const answers = models.asked.at(-1)!.body.messages.map(({ content }) => String(content))
  const [faulty, clean] = answers.filter((text) => text.includes('"checked"'))
  expect(faulty).toContain("计算 器.ts:4: Type 'string' is not assignable to type 'number'.")
  expect(clean).toContain('"errors": 0')
})
