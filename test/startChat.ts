import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll } from 'vitest'
import { ModelService } from './modelService'
import { Program } from './program'
import { chooseMode, connectModel, register, shownIn } from './user'

/** The program that is shared by all tests in a file. Each test continues from the state of the previous one. */
export let program: Program
export let page: Page
/** The scripted model service. */
export let models: ModelService
/** A folder for the agent's work, for tests that need one. */
export let folder: string

/** Environment variables for the program, besides those of the model service. */
let chosen: Record<string, string> | undefined

interface ChatOptions {
  environment?: Record<string, string>
  /** Whether the user has connected the model. */
  isConnected?: boolean
  folderName?: string
}

/** Starts the program before the tests of a file, and signs in a user. */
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

/** Starts the program again with the same home folder after it has ended. */
export const restart = (): Promise<void> => start(program.home)

export const shown = (text: string, place?: string) => shownIn(page, text, place)
export const press = (text: string) =>
  page.locator(`.chat ::-p-text(${text})`).setVisibility('visible').click()
export const ended = () => page.waitForSelector('.composer-stop', { hidden: true })

export async function say(text: string): Promise<void> {
  await page.locator('.composer textarea').fill(text)
  await page.keyboard.press('Enter')
}

/** Starts a new chat. With a folder, the agent works in it; without one, the model only answers. */
export async function newChat(place?: { path: string; name: string }): Promise<void> {
  await page.evaluate((detail) => {
    document.dispatchEvent(new CustomEvent('menu:file:new-chat', { detail }))
  }, place)
  await page.waitForSelector('.chat:not([data-begun])') // the composer moves up
  if (!place) await chooseMode(page, '对话')
}
