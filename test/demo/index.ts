import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { ModelService } from '../modelService'
import { launch, Program, removeFolder } from '../program'
import { chooseMode, connectModel, register } from '../user'
import { answerForShop, goal, makeShop } from './teaShop'

/**
 * `npm run demo` opens the program in the state of an earlier use: signed in, with a folder, and with a goal that only
 * needs to be sent. The model's answers are scripted.
 * `npm run demo -- docs` runs it in the background and takes the README's screenshots.
 */
const model = '演示模型'
const models = await ModelService.start(model)
const home = mkdtempSync(join(tmpdir(), 'quorvel-demo-'))
const environment = { OPENAI_BASE_URL: models.baseUrl, OPENAI_API_KEY: 'demo' }
const pictures = process.argv[2]

models.play(answerForShop)
try {
  const program = await Program.start({ home, environment })
  try {
    await prepare(program)
    if (pictures) {
      await takePicture(program, resolve(pictures, 'quorvel.png'))
      await takeEditorPicture(program, resolve(pictures, 'editor.png'))
    }
  } finally {
    await program.quit()
  }
  if (!pictures) await show()
} finally {
  await removeFolder(home)
  await models.stop()
}

async function prepare({ page }: Program): Promise<void> {
  await register(page, 'xiaolin')
  await connectModel(page, model)
  await page.evaluate((detail) => {
    document.dispatchEvent(new CustomEvent('menu:file:new-chat', { detail }))
  }, makeShop(home))
  await chooseMode(page, '对话')
  await page.locator('.composer textarea').fill('演示一下你能做什么')
  await page.keyboard.press('Enter')
  await page.waitForSelector('.chat ::-p-text(按回车)')
  await page.waitForSelector('.composer-stop', { hidden: true })
  await chooseMode(page, '规划')
  await page.locator('.composer textarea').fill(goal)
  // The next start shows the stored draft.
  await page.waitForFunction(
    async (goal) => JSON.stringify(await hostApi.database.findAll('settings')).includes(goal),
    {},
    goal,
  )
}

async function takePicture(program: Program, path: string): Promise<void> {
  const { page } = program
  await page.keyboard.press('Enter')
  await page.locator('.chat ::-p-text(执行所选需求)').setVisibility('visible').click()
  await page.locator('.chat ::-p-text(允许执行)').setVisibility('visible').setTimeout(60_000).click()
  await page.waitForSelector('.chat ::-p-text(告诉我一声)', { timeout: 60_000 })
  await page.waitForSelector('.composer-stop', { hidden: true })
  await program.screenshot(path)
}

/** Shows the agent's code in the code editor and the test results in a terminal, and takes a screenshot. */
async function takeEditorPicture(program: Program, path: string): Promise<void> {
  const { page } = program
  await page.locator('.sidebar ::-p-text(编辑器)').click()
  await page.locator('.dialog footer [data-kind="primary"]').setVisibility('visible').click()
  await page.locator('.explorer ::-p-text(total.js)').click()
  await page.waitForSelector('.monaco-editor .view-line')
  await page.locator('.terminal-view').click()
  await page.keyboard.type('npm test\r')
  await page.waitForFunction(() => document.querySelector('.terminal-view')?.textContent.includes('fail 0'))
  await program.screenshot(path)
}

/** Runs until the window is closed or the process is interrupted. */
async function show(): Promise<void> {
  const { child } = launch(home, { ...environment, QUORVEL_BROWSER_ARGS: '' })
  child.stdout!.pipe(process.stdout)
  child.stderr!.pipe(process.stderr)
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const)
    process.on(signal, () => child.kill('SIGTERM'))
  await new Promise((ended) => child.once('exit', ended))
}
