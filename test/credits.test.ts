import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { Program } from './program'
import { register } from './user'

const folder = mkdtempSync(join(tmpdir(), 'payment-'))
const opened = join(folder, 'addresses')
let program: Program

beforeAll(async () => {
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\necho "$@" >> ${opened}\n`, { mode: 0o755 })
  program = await Program.start({
    environment: { PATH: folder + delimiter + process.env.PATH, QUORVEL_SIMULATED_PAYMENT: '1' },
  })
  await register(program.page)
})
afterAll(async () => {
  await program.discard()
  rmSync(folder, { recursive: true })
})

test.runIf(process.platform === 'linux')('what was bought is there as soon as it is paid', async () => {
  const { page } = program
  await page.locator('.user-block').click()
  await page.locator('[role="menuitem"]::-p-text(Credits 余额)').click()
  await page.locator('.credits ::-p-text(当前可用 1,000.00 积分)').wait()
  await page.locator('.credits-rows li:nth-child(2) .button').click()
  await page.locator('dialog ::-p-text(正在等待微信支付完成…)').wait()
  await page.locator('dialog [role="tab"]::-p-text(支付宝)').click()
  await page.locator('dialog ::-p-text(正在等待支付宝完成…)').wait()

  const payPages = () => readFileSync(opened, 'utf8').trim().split('\n')
  await expect.poll(() => new Set(payPages()).size).toBe(2)
  await fetch(payPages().at(-1)!, { method: 'POST' })
  await page.locator('dialog ::-p-text(支付成功)').wait()
  await page.locator('dialog .button::-p-text(完成)').click()
  await page.locator('.credits ::-p-text(当前可用 6,500.00 积分)').wait()
  await page.locator('.credits ::-p-text(剩余 5,500)').wait()
})

test('a user without credits is offered to invite others, and can create a poster for that', async () => {
  const { page } = program
  await page.evaluate(() => window.dispatchEvent(new CustomEvent('credits:insufficient')))
  await page.locator('dialog .button::-p-text(去邀约赚 Credits)').click()
  await page.locator('dialog .button::-p-text(生成专属分享海报)').click()
  await page.waitForFunction(
    () => document.querySelector<HTMLImageElement>('.invite-poster img')?.naturalWidth === 750,
  )
  await page.locator('dialog .button::-p-text(收起)').click()
  await page.waitForSelector('.invite-poster', { hidden: true })
})
