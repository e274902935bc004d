import type { KeyInput, Page } from 'puppeteer-core'
import { afterEach, expect, test } from 'vitest'
import { Program } from './program'
import { register } from './user'

let program: Program | undefined
afterEach(() => program?.discard())

test('notices are shown only while they are turned on in the settings', async () => {
  program = await Program.start({ environment: { QUORVEL_SIMULATED_PAYMENT: '1' } }) // shows invitations as notices
  const { page } = program
  await register(page)
  await page.waitForFunction(
    async () => 'server_jwt_token' in (await hostApi.protectedStorage.getAll()).entries,
  )
  await page.locator('.user-block').click()
  await page.locator('::-p-text(外观)').click()

  await page.locator('#setting-notify[aria-checked="true"]').click()
  await inviteFriend(page, 'friend-1')
  expect(await page.$('.app-toast')).toBeNull()
  await page.locator('#setting-notify[aria-checked="false"]').click()
  await inviteFriend(page, 'friend-2')
  await page.waitForSelector('.app-toast')
})

test('settings can be opened, searched and closed with the keyboard', async () => {
  program = await Program.start()
  const { page } = program
  await register(page)
  const press = async (...keys: KeyInput[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  const focused = () => page.evaluate(() => document.activeElement?.textContent)
  await page.waitForSelector('.composer textarea:focus') // the initial focus for a new user
  await page.focus('.user-block')
  await press('Enter')
  await page.waitForSelector('[role="menu"]:popover-open :focus')
  await press('ArrowUp', 'ArrowDown', ...Array<'ArrowDown'>(4).fill('ArrowDown'))
  expect(await focused()).toBe('设置')

  await press('Enter')
  await page.waitForSelector('dialog[open]')
  expect(await focused()).toBe('账户管理')
  await press('End', 'Enter')
  await page.waitForSelector('dialog h3::-p-text(帮助与反馈)')
  await page.focus('.settings-body:not([hidden]) .list-row button')
  await press('Enter')
  await page.waitForSelector('dialog h2::-p-text(产品文档)')
  await press('Escape')
  await page.waitForSelector('.settings-body .list-row button:focus')
  await press('Escape')
  await page.waitForSelector('dialog', { hidden: true })
  expect(await page.$('.user-block:focus')).not.toBeNull()
})

test('the help centre links its sections, and keeps the typed text and the reading progress', async () => {
  program = await Program.start()
  const { page } = program
  await register(page)
  const open = async (label: string) => {
    await page.locator('.menu-title ::-p-text(帮助)').click()
    await page.locator(`.menu-panel ::-p-text(${label})`).click()
  }
  const close = async () => {
    await page.keyboard.press('Escape')
    await page.waitForSelector('dialog', { hidden: true })
  }
  await open('新手引导')
  await page.locator('.onboarding .button::-p-text(下一步)').click()
  await close()
  await page.locator('.user-block').click()
  await page.locator('[role="menuitem"]::-p-text(帮助与反馈)').click()
  await page.locator('dialog textarea').fill('按钮没有反应')
  await close()

  await open('版本信息')
  await page.locator('dialog .button::-p-text(查看更新日志)').click()
  await page.waitForSelector('dialog h2::-p-text(更新日志)')
  await close()
  await open('新手引导')
  await page.locator('.onboarding h3::-p-text(连接模型)').wait()
  expect(await page.$eval('dialog textarea', (field) => field.value)).toBe('按钮没有反应')
})

/** Registers another user with this installation's invitation, and waits for the notice about it. */
async function inviteFriend(page: Page, username: string): Promise<void> {
  await page.evaluate(async (username) => {
    const { SERVER_URL, EXTERNAL_API_KEY } = hostApi.serverConfig
    const { server_jwt_token: token } = (await hostApi.protectedStorage.getAll()).entries
    const headers = {
      'Content-Type': 'application/json',
      'X-API-Key': EXTERNAL_API_KEY,
      Authorization: `Bearer ${token}`,
    }
    const invitation = await fetch(`${SERVER_URL}/api/credits/invite`, { headers })
    const { data } = (await invitation.json()) as { data: { code: string } }
    const noticeArrived = new Promise((resolve) =>
      window.addEventListener('notifications:updated', resolve, { once: true }),
    )
    const body = JSON.stringify({ username, password: 'secret-1', inviteCode: data.code })
    await fetch(`${SERVER_URL}/api/auth/register`, { method: 'POST', headers, body })
    await noticeArrived
    await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))
  }, username)
}
