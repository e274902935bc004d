import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { Program } from './program'

const folder = mkdtempSync(join(tmpdir(), 'opened-'))
const opened = join(folder, 'addresses')
let program: Program

beforeAll(async () => {
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\necho "$@" >> ${opened}\n`, { mode: 0o755 })
  program = await Program.start({ environment: { PATH: folder + delimiter + process.env.PATH } })
})
afterAll(() => program.discard())

test('a frame that cannot load is told of once', async () => {
  const failures = await program.page.evaluate(async () => {
    const failures: string[] = []
    hostApi.window.onFrameFailed(({ url }) => failures.push(url))
    const frame = document.createElement('iframe')
    frame.src = 'http://127.0.0.1:1/'
    document.body.append(frame)
    while (failures.length === 0) await new Promise((resolve) => setTimeout(resolve, 50))
    await new Promise((resolve) => setTimeout(resolve, 300))
    return failures
  })
  expect(failures).toEqual(['http://127.0.0.1:1/'])
})

test.runIf(process.platform === 'linux')('what would leave the page opens outside', async () => {
  await program.page.evaluate(() => {
    window.open('https://example.com/popup')
    const link = document.createElement('a')
    link.href = 'https://example.com/link'
    document.body.append(link)
    link.click()
  })
  const addresses = () => (existsSync(opened) ? readFileSync(opened, 'utf8').trim().split('\n').sort() : [])
  await vi.waitFor(
    () => expect(addresses()).toEqual(['https://example.com/link', 'https://example.com/popup']),
    5000,
  )
  expect(program.page.url()).toBe('http://quorvel.localhost/')
})
