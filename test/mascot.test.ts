import { expect, test } from 'vitest'
import { ended, folder, models, newChat, page, program, restart, say, shown, startChat } from './startChat'
import { refuseTrust, showEditor } from './user'

startChat()

const dog = '.mascot-dog[aria-label="小栖"]'
const spoken = (text: string) => shown(text, '.mascot-speech')
const stored = (name: string) => page.evaluate((key) => localStorage.getItem(key), `quorvel_mascot_${name}`)
const boxOf = (selector: string) =>
  page.$eval(selector, (element) => {
    const { x, y, width, height } = element.getBoundingClientRect()
    return { x, y, width, height }
  })

/** Returns whether no other element covers it. */
const isOnTop = (selector: string) =>
  page.$eval(selector, (element) => {
    const { x, y, width, height } = element.getBoundingClientRect()
    return [0.1, 0.5, 0.9].every((share) =>
      element.contains(document.elementFromPoint(x + width / 2, y + height * share)),
    )
  })

async function drag(selector: string, by: { x: number; y: number }): Promise<void> {
  const { x, y, width, height } = await boxOf(selector)
  const from = { x: x + width / 2, y: y + height / 2 }
  await page.mouse.move(from.x, from.y)
  await page.mouse.down()
  await page.mouse.move(from.x + by.x / 2, from.y + by.y / 2)
  await page.mouse.move(from.x + by.x, from.y + by.y)
  await page.mouse.up()
}

/** Checks that the mascot is hidden, and shows it again. */
async function callBack(): Promise<void> {
  expect(await page.$('.mascot')).toBeNull()
  await page.locator('.user-block').click()
  await page.locator('::-p-text(外观)').click()
  await page.locator('.settings ::-p-text(显示小栖)').click()
  await page.keyboard.press('Escape')
}

test('the mascot can be shown from the settings, introduces itself once, and gives tips on request', async () => {
  await page.setViewport({ width: 1400, height: 900 })
  await callBack()
  await spoken('我是小栖')
  expect(await stored('welcomed')).toBe('1')
  expect(await isOnTop('.composer-send')).toBe(true)
  await page.locator('[aria-label="小栖使用引导"]').click()
  await page.locator('.mascot-guide ::-p-text(下一条)').click()
  await page.waitForSelector('.mascot-guide ::-p-text(挑选智能体)')
  await page.keyboard.press('Escape')
  await page.waitForSelector('.mascot-guide', { hidden: true })
  expect(await stored('tip_index')).toBe('1')
})

test('a click on a button below the mascot reaches the button', async () => {
  const clicks = await page.evaluateHandle(() => {
    const button = document.createElement('button')
    const clicks: Event[] = []
    button.style.cssText = 'position: fixed; right: 0; bottom: 0; width: 150px; height: 200px'
    button.addEventListener('click', (event) => clicks.push(event))
    document.body.append(button)
    return { clicks, button }
  })
  const { x, y, width, height } = await boxOf('.dog-skull')
  await page.mouse.move(x + width / 2, y + height / 2)
  await page.waitForSelector('.mascot[data-lets-through]')
  await page.mouse.click(x + width / 2, y + height / 2)
  expect(await clicks.evaluate(({ clicks }) => clicks.length)).toBe(1)
  await clicks.evaluate(({ button }) => button.remove())
  await page.mouse.move(300, 300)
  await page.waitForSelector('.mascot:not([data-lets-through])')
})

test('the mascot can be fed, talks when it is clicked, and stays where it was dragged', async () => {
  await page.locator('[aria-label="投喂小栖"]').click()
  await page.waitForSelector('.mascot-hearts span')
  await drag('.dog-skull', { x: -20, y: -160 })
  await spoken('飞起来啦')
  const { x, y } = JSON.parse((await stored('pos'))!)
  expect({ x, y }).toEqual({ x: 1300, y: 630 })
  await drag('.dog-skull', { x: -500, y: -160 })
  await spoken('挡住你干活')
  await expect.poll(() => boxOf(dog)).toMatchObject({ x: 1300, y: 630 })
})

test('in a narrow window, the mascot moves into the menu bar', async () => {
  await newChat({ path: folder, name: 'shop' })
  await page.locator(dog).click({ button: 'right' })
  await page.locator('.popup-menu ::-p-text(回到原位)').click()
  await spoken('回到老地方啦')
  models.play([{ text: '你好！' }])
  await say('打个招呼')
  await ended()
  await spoken('任务「打个招呼」有回答了')

  await page.setViewport({ width: 900, height: 640 })
  await page.waitForSelector('.mascot[data-in-bar]')
  expect((await boxOf(dog)).y).toBe(0) // wait until the animation has ended, because the mascot takes clicks meanwhile
  expect(await isOnTop('.composer-send')).toBe(true)
  expect(await isOnTop('[aria-label="打开详情面板"]')).toBe(true)
  await page.locator(dog).click({ button: 'right' })
  await page.locator('.popup-menu ::-p-text(使用贴士)').click()
  await page.waitForSelector('.mascot-guide')
  await page.keyboard.press('Escape')
  await page.waitForSelector('.mascot-guide', { hidden: true })
  await page.setViewport({ width: 1400, height: 900 })
  await page.waitForSelector('.mascot:not([data-in-bar])')
  expect((await boxOf(dog)).y).toBe(790)
})

test('in a narrow editor, the mascot covers no menu and stays inside the window', async () => {
  await page.setViewport({ width: 700, height: 700 })
  await showEditor(page)
  await refuseTrust(page)
  await page.locator(dog).click()
  await page.waitForSelector('.mascot[data-in-bar] .mascot-speech')
  const help = await boxOf('.menu:last-child > .menu-title')
  expect((await boxOf('.mascot-speech')).x).toBeGreaterThan(help.x + help.width)
  const editors = await boxOf('.workspace-editors')
  expect([help.x > 0, editors.x + editors.width]).toEqual([true, 700])
  await page.setViewport({ width: 1400, height: 900 })
  await page.locator('.sidebar ::-p-text(新增任务)').click()
})

test('a hidden mascot stays hidden until it is shown again', async () => {
  await page.locator('[aria-label="隐藏小栖"]').click()
  await program.quit()
  await restart()
  await page.waitForSelector('.composer')
  await callBack()
  await page.waitForSelector(dog)
})
