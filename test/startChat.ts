import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll } from 'vitest'
import { ModelService } from './modelService'
import { Program } from './program'
import { chooseMode, connectModel, register, shownIn } from './user'

/** The one program that the tests of a file work with, as a user who goes on from one thing to the next. */
export let program: Program
export let page: Page
/** The model, which plays a script. */
export let models: ModelService
/** Where the agent works, if a test gives it the place. */
export let folder: string

/** What the program is started with, beside the model's place. */
let chosen: Record<string, string> | undefined

interface ChatOptions {
  environment?: Record<string, string>
  /** The user has connected the model. */
  isConnected?: boolean
  folderName?: string
}

/** Has the tests of a file begin before the chat, with a signed-in user. */
export function startChat({ environment, isConnected = true, folderName = 'shop' }: ChatOptions = {}): void {
  chosen = environment
  beforeAll(async () => {
    models = await ModelService.start()
    await start()
    folder = join(program.home, folderName)
    mkdirSync(folder)
    await register(page)
    await chooseMode(page, '对话')
    if (isConnected) await connectModel(page)
  })
  afterAll(async () => {
    await program?.discard()
    await models?.stop()
  })
}

async function start(home?: string): Promise<void> {
  program = await Program.start({ home, environment: { ...models.environment, ...chosen } })
  page = program.page
}

/** Starts the program again, once it has ended. */
export const restart = (): Promise<void> => start(program.home)

export const shown = (text: string, place?: string) => shownIn(page, text, place)
export const press = (text: string) =>
  page.locator(`.chat ::-p-text(${text})`).setVisibility('visible').click()
export const ended = () => page.waitForSelector('.composer-stop', { hidden: true })

export async function say(text: string): Promise<void> {
  await page.locator('.composer textarea').fill(text)
  await page.keyboard.press('Enter')
}

/** In a folder the agent works; without one the model only answers. */
export async function newChat(place?: { path: string; name: string }): Promise<void> {
  await page.evaluate((detail) => {
    document.dispatchEvent(new CustomEvent('menu:file:new-chat', { detail }))
  }, place)
  if (!place) await chooseMode(page, '对话')
}
