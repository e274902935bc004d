import { expect, test } from 'vitest'
import { models, program, startChat } from './startChat'
import { takeOfferedModel } from './user'

startChat({ isConnected: false })

test('a connection of the environment is offered, tested and used without its key leaving the main process', async () => {
  const { page } = program
  await page.locator('.user-block').click()
  await page.locator('::-p-text(连接模型)').click()
  await takeOfferedModel(page)
  await page.waitForFunction(async () => 'hosted_model' in (await hostApi.protectedStorage.getAll()))

  const secrets = await page.evaluate(() => hostApi.protectedStorage.getAll())
  expect(JSON.parse(secrets.hosted_model ?? '')).toEqual({
    baseUrl: models.baseUrl,
    apiKey: '',
    model: 'scripted',
    provider: 'openai',
  })
  const answer = await page.evaluate(async (token) => {
    const url = `${hostApi.serverConfig.SERVER_URL}/api/glm/chat/completions`
    const body = JSON.stringify({ model: 'GLM-4-Flash', messages: [{ role: 'user', content: '在吗' }] })
    const headers = { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` }
    return (await fetch(url, { method: 'POST', headers, body })).text()
  }, secrets.server_jwt_token)
  expect(answer).toContain('你好')
  expect(models.asked.at(-1)).toMatchObject({
    headers: { authorization: 'Bearer sk-environment' },
    body: { model: 'scripted' },
  })
})

test('whoever types an address and a key is told what is wrong with them, and comes back from a refusal in the chat', async () => {
  const { page } = program
  await page.locator('.composer-model').click()
  await page.locator('.model-menu ::-p-text(连接模型)').click()
  await page.locator('#ai-address').fill(`${models.baseUrl.replace('http://', '')}/chat/completions`)
  await page.locator('#ai-key').fill('sk-mistyped')
  models.play([{ status: 401 }])
  await page.keyboard.press('Enter')
  await page.waitForSelector('::-p-text(服务没有接受这个密钥)')
  expect(await page.$eval('#ai-key:focus', (field) => (field as HTMLInputElement).value)).toBe('sk-mistyped')

  models.play([{ text: '好' }, { status: 401 }])
  await page.locator('#ai-key').fill('sk-right')
  await page.locator('summary').click()
  await page.locator('dialog textarea').fill('你是船长。')
  await page.locator('::-p-text(保存设置)').click()
  await page.waitForSelector('dialog', { hidden: true })
  await page.locator('.composer textarea').fill('在吗')
  await page.keyboard.press('Enter')
  await page.locator('::-p-text(打开 API 设置)').click()
  await page.waitForSelector('dialog[open] #ai-key')
  const { path, headers, body } = models.asked.at(-1)!
  expect([path, headers.authorization]).toEqual(['/v1/chat/completions', 'Bearer sk-right'])
  expect(JSON.stringify(body.messages)).toContain('你是船长。')
})

test('whoever pastes an address and a key and presses Enter at once gets the service’s usual model', async () => {
  const { page } = program
  models.play([{ text: '好' }])
  await page.locator('#ai-address').fill(models.baseUrl.replace('127.0.0.1', 'localhost'))
  await page.locator('#ai-key').fill('sk-pasted')
  await page.keyboard.press('Enter')
  await page.waitForSelector('dialog', { hidden: true })
  expect(models.asked.at(-1)!.headers.authorization).toBe('Bearer sk-pasted')
})
