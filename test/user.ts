import type { Browser, KeyInput, Page, Target } from 'puppeteer-core'

/** What a new user does on the login page. The mascot stays away: it would speak up in between. */
export async function register(page: Page, username = 'tester'): Promise<void> {
  await page.evaluate(() => localStorage.setItem('quorvel_mascot_hidden', '1'))
  // Who comes first is offered an account at once.
  const isOffered = page.waitForSelector('[autocomplete="new-password"]', { timeout: 3000 })
  await isOffered.catch(() => page.locator('::-p-text(立即注册)').click())
  await enter(page, username, 'new-password')
}

/** What one does who has registered before. */
export const signIn = (page: Page, username = 'tester') => enter(page, username, 'current-password')

async function enter(page: Page, username: string, passwordField: string): Promise<void> {
  await page.locator('[autocomplete="username"]').fill(username)
  await page.locator(`[autocomplete="${passwordField}"]`).fill('correct horse')
  await (await page.$('.login-agreement input'))?.click() // the program's own service has no agreements
  await page.locator('.login-submit').click()
  await page.waitForSelector('.app-container')
}

export async function signOut(page: Page): Promise<void> {
  await page.locator('.user-block').click()
  await page.locator('.popup-menu:popover-open ::-p-text(退出登录)').click()
  await page.waitForSelector('.login-submit')
}

/** Takes the model connection that the environment offers. */
export async function connectModel(page: Page, model?: string): Promise<void> {
  await page.locator('.composer-model').click()
  await takeOfferedModel(page, model)
}

/** How the next message is to be taken. */
export async function chooseMode(page: Page, name: string): Promise<void> {
  await page.locator('.mode-dropdown-trigger').click()
  // The others' descriptions may speak of it, too.
  await page.locator(`.mode-dropdown-panel ::-p-xpath(.//*[text()="${name}"])`).click()
}

/** In the dialog that connects a model, which begins with what this machine offers. */
export async function takeOfferedModel(page: Page, model = 'scripted'): Promise<void> {
  await page.locator('.ai-services [aria-pressed="true"]::-p-text(环境变量中的连接)').wait()
  await page.locator('#ai-model').fill(model) // on a busy machine the list of models comes too late
  await page.locator('::-p-text(保存设置)').click()
  await page.waitForSelector('.composer-model:not([data-missing])')
  await page.waitForSelector('dialog', { hidden: true })
}

/**
 * Waits for a text of the chat. What is written out letter by letter adds no element to the page: it is looked at in
 * each frame.
 */
export const shownIn = (page: Page, text: string, place = '.chat') =>
  page.waitForSelector(`${place} ::-p-text(${text})`, { visible: true })

export const showEditor = (page: Page) => page.locator('.sidebar ::-p-text(编辑器)').click()

const isEditor = (target: Target) => target.url().includes('mode=editor')
export const editorWindows = (page: Page) => page.browser().targets().filter(isEditor)
/** The first, once it is there. */
export const editorWindow = async (browser: Browser) =>
  (await (await browser.waitForTarget(isEditor)).page())!

/** The code editor in a window of its own, with the folder of the conversation. */
export async function openEditorWindow(page: Page): Promise<Page> {
  await page.locator('[aria-label="打开编辑器"]').click()
  const editor = await editorWindow(page.browser())
  await editor.waitForSelector('.task-bar')
  return editor
}

/** Shows the code editor with a folder whose code isn't trusted. */
export async function openInEditor(page: Page, folder: string): Promise<void> {
  await showEditor(page)
  await openFolder(page, folder)
}

/** The code editor asks that of each new folder. */
export const refuseTrust = (page: Page) =>
  page.locator('.dialog footer [data-kind="plain"]').setVisibility('visible').click()

/** In the program's own dialog for files and folders, as one who types the place. */
export async function choosePlace(page: Page, path: string): Promise<void> {
  await page.locator('.host-dialog [aria-label="位置"]').fill(path)
  await page.locator('.host-dialog .primary').click()
}

/** In the code editor, which has none open. */
export async function openFolder(page: Page, folder: string): Promise<void> {
  await page.locator('.workspace-empty button::-p-text(打开文件夹)').click()
  await choosePlace(page, folder)
  await page.waitForSelector('.workspace-body')
  await refuseTrust(page)
}

/** From the list of the code editor's folder. */
export async function openFile(page: Page, name: string): Promise<void> {
  await page.locator(`.workspace-side [role="treeitem"]::-p-text(${name})`).click()
  await page.waitForSelector(`.editor-tab[data-active] ::-p-text(${name})`)
}

export async function chooseInMenu(page: Page, menu: string, entry: string): Promise<void> {
  await page.locator(`.menu-title ::-p-text(${menu})`).click()
  await page.locator(`.menu-panel:not([hidden]) ::-p-xpath(.//span[text()="${entry}"])`).click()
}

/** The last key, while the ones before it are held. */
export async function pressKeys(page: Page, ...keys: KeyInput[]): Promise<void> {
  const held = keys.slice(0, -1)
  for (const key of held) await page.keyboard.down(key)
  await page.keyboard.press(keys.at(-1)!)
  for (const key of held) await page.keyboard.up(key)
}
