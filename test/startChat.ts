import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { ModelService } from './modelService'
import { Program } from './program'
import { connectModel, register, shownIn } from './user'

/** How a program finds the scripted model. */
export const modelOf = (models: ModelService) => ({
  OPENAI_BASE_URL: models.baseUrl,
  OPENAI_API_KEY: 'sk-environment',
})

/** A signed-in user before the chat, with a model that plays a script and a folder to work in. */
export async function startChat(environment: Record<string, string> = {}) {
  const models = await ModelService.start()
  const program = await Program.start({ environment: { ...modelOf(models), ...environment } })
  const { page } = program
  const folder = join(program.home, 'shop')
  mkdirSync(folder)
  await register(page)
  await connectModel(page)
  return { models, program, page, folder }
}

/** What users do all the time, on the page that is there by then. */
export const chatActions = (page: () => Page) => ({
  shown: (text: string, place?: string) => shownIn(page(), text, place),
  press: (text: string) => page().locator(`.chat ::-p-text(${text})`).click(),
  ended: () => page().waitForSelector('.composer-stop', { hidden: true }),
  async say(text: string): Promise<void> {
    await page().locator('.composer textarea').fill(text)
    await page().keyboard.press('Enter')
  },
  newChat: (detail?: { path: string; name: string }) =>
    page().evaluate((detail) => {
      document.dispatchEvent(new CustomEvent('menu:file:new-chat', { detail }))
    }, detail),
})
