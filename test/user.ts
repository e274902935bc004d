import type { Browser, KeyInput, Page, Target } from 'puppeteer-core'

/** Registers a new user on the login page. The mascot is hidden, so that it doesn't interrupt the tests. */
export async function register(page: Page, username = 'tester'): Promise<void> {
  await page.evaluate(() => localStorage.setItem('quorvel_mascot_hidden', '1'))
  // The first user sees the registration form at once.
  const isOffered = page.waitForSelector('[autocomplete="new-password"]', { timeout: 3000 })
  await isOffered.catch(() => page.locator('::-p-text(立即注册)').click())
  await enter(page, username, 'new-password')
}

/** Signs in a user who has registered before. */
export const signIn = (page: Page, username = 'tester') => enter(page, username, 'current-password')

async function enter(page: Page, username: string, passwordField: string): Promise<void> {
  await page.locator('[autocomplete="username"]').fill(username)
  await page.locator(`[autocomplete="${passwordField}"]`).fill('correct horse')
  await (await page.$('.login-agreement input'))?.click() // the program's own cloud service has no terms to accept
  await page.locator('.login-submit').click()
  await page.waitForSelector('.app-container')
}

/**
 * Reloads the page from within. When the browser reloads it on request of puppeteer, the page can't tell that from
 * being closed, and asks before a running task would end.
 */
export async function reload(page: Page): Promise<void> {
  await Promise.all([page.waitForNavigation(), page.evaluate(() => void setTimeout(() => location.reload()))])
}

export async function signOut(page: Page): Promise<void> {
  await page.locator('.user-block').click()
  await page.locator('.popup-menu:popover-open ::-p-text(退出登录)').click()
  await page.waitForSelector('.login-submit')
}

/** Connects the model that the environment variables define. */
export async function connectModel(page: Page, model?: string): Promise<void> {
  await page.locator('.composer-model').click()
  await takeOfferedModel(page, model)
}

/** Selects the mode for the next message. */
export async function chooseMode(page: Page, name: string): Promise<void> {
  await page.locator('.mode-dropdown-trigger').click()
  // Match the exact text, because the descriptions of other modes may contain the name, too.
  await page.locator(`.mode-dropdown-panel ::-p-xpath(.//*[text()="${name}"])`).click()
}

/** Saves the connection dialog, which offers the connections that it has found on this machine. */
export async function takeOfferedModel(page: Page, model = 'scripted'): Promise<void> {
  await page.locator('.ai-services [aria-pressed="true"]::-p-text(环境变量中的连接)').wait()
  await page.waitForSelector('.ai-model .spinner', { hidden: true }) // the list of models fills in the first one
  await page.locator('#ai-model').fill(model)
  await page.locator('::-p-text(保存设置)').click()
  await page.waitForSelector('.composer-model:not([data-missing])')
  await page.waitForSelector('dialog', { hidden: true })
}

/**
 * Waits until a text is shown in the chat. Checks in every frame, because text that is revealed gradually adds no
 * elements to the page.
 */
export const shownIn = (page: Page, text: string, place = '.chat') =>
  page.waitForSelector(`${place} ::-p-text(${text})`, { visible: true })

export const showEditor = (page: Page) => page.locator('.sidebar ::-p-text(编辑器)').click()

const isEditor = (target: Target) => target.url().includes('mode=editor')
export const editorWindows = (page: Page) => page.browser().targets().filter(isEditor)
/** Returns the first editor window once it is open. */
export const editorWindow = async (browser: Browser) =>
  (await (await browser.waitForTarget(isEditor)).page())!

/** Opens the code editor in a separate window, with the conversation's folder. */
export async function openEditorWindow(page: Page): Promise<Page> {
  await page.locator('[aria-label="打开编辑器"]').click()
  const editor = await editorWindow(page.browser())
  await editor.waitForSelector('.task-bar')
  return editor
}

/** Shows the code editor with an untrusted folder. */
export async function openInEditor(page: Page, folder: string): Promise<void> {
  await showEditor(page)
  await openFolder(page, folder)
}

/** Answers the code editor's question whether to trust a new folder with "no". */
export const refuseTrust = (page: Page) =>
  page.locator('.dialog footer [data-kind="plain"]').setVisibility('visible').click()

/** Types a path into the program's own file dialog. */
export async function choosePlace(page: Page, path: string): Promise<void> {
  await page.locator('.host-dialog [aria-label="位置"]').fill(path)
  await page.locator('.host-dialog .primary').click()
}

/** Opens a folder in the code editor, which must have none open. */
export async function openFolder(page: Page, folder: string): Promise<void> {
  await page.locator('.workspace-empty button::-p-text(打开文件夹)').click()
  await choosePlace(page, folder)
  await page.waitForSelector('.workspace-body')
  await refuseTrust(page)
}

/** Opens a file from the code editor's file tree. */
export async function openFile(page: Page, name: string): Promise<void> {
  await page.locator(`.workspace-side [role="treeitem"]::-p-text(${name})`).click()
  await page.waitForSelector(`.editor-tab[data-active] ::-p-text(${name})`)
}

export async function chooseInMenu(page: Page, menu: string, entry: string): Promise<void> {
  await page.locator(`.menu-title ::-p-text(${menu})`).click()
  await page.locator(`.menu-panel:not([hidden]) ::-p-xpath(.//span[text()="${entry}"])`).click()
}

/** Presses the last key while the others are held. */
export async function pressKeys(page: Page, ...keys: KeyInput[]): Promise<void> {
  const held = keys.slice(0, -1)
  for (const key of held) await page.keyboard.down(key)
  await page.keyboard.press(keys.at(-1)!)
  for (const key of held) await page.keyboard.up(key)
}
