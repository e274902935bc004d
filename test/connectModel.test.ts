import { afterEach, expect, test } from 'vitest'
import { ModelService } from './modelService'
import { Program } from './program'
import { chooseFoundConnection, register } from './user'

let program: Program | undefined
let models: ModelService | undefined
afterEach(async () => {
  await program?.discard()
  await models?.stop()
})

test('a connection of the environment is offered, tested and used without its key leaving the main process', async () => {
  models = await ModelService.start()
  models.play([{ text: '你好' }])
  program = await Program.start({
    environment: { OPENAI_BASE_URL: models.baseUrl, OPENAI_API_KEY: 'sk-environment' },
  })
  const { page } = program
  await register(page)

  await page.locator('.user-block').click()
  await page.locator('::-p-text(连接模型)').click()
  await chooseFoundConnection(page)
  await page.locator('::-p-text(测试连接)').click()
  await page.waitForSelector('::-p-text(连接成功)')
  await page.locator('::-p-text(保存设置)').click()
  await page.waitForFunction(async () => 'hosted_model' in (await hostApi.protectedStorage.getAll()))

  const secrets = await page.evaluate(() => hostApi.protectedStorage.getAll())
  expect(JSON.parse(secrets.hosted_model ?? '')).toEqual({
    baseUrl: models.baseUrl,
    apiKey: '',
    model: 'scripted',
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
