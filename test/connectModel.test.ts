import { expect, test } from 'vitest'
import { models, program, startChat } from './startChat'
import { takeOfferedModel } from './user'

startChat({ isConnected: false })

test('a connection from the environment is offered and used, and its key stays in the main process', async () => {
  const { page } = program
  await page.locator('.user-block').click()
  await page.locator('::-p-text(连接模型)').click()
  await takeOfferedModel(page)
  await page.waitForFunction(async () => 'hosted_model' in (await hostApi.protectedStorage.getAll()).entries)

  const { entries: secrets } = await page.evaluate(() => hostApi.protectedStorage.getAll())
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

test('errors in a typed address or key are explained, and the chat leads back to the dialog after a rejected request', async () => {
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

test('a pasted address and key connect the service’s default model when Enter is pressed at once', async () => {
  const { page } = program
  models.play([{ text: '好' }])
  await page.locator('#ai-address').fill(models.baseUrl.replace('127.0.0.1', 'localhost'))
  await page.locator('#ai-key').fill('sk-pasted')
  await page.keyboard.press('Enter')
  await page.waitForSelector('dialog', { hidden: true })
  expect(models.asked.at(-1)!.headers.authorization).toBe('Bearer sk-pasted')
})
