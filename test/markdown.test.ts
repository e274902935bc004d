import { readFileSync } from 'node:fs'
import MarkdownIt from 'markdown-it'
import { expect, test } from 'vitest'
import { ended, models, newChat, page, say, startChat } from './startChat'

startChat()

/** Makes the model answer with a text that arrives in pieces. */
async function answer(text: string, pieceLength: number): Promise<void> {
  models.play([{ text: `${text}\n\n完。`, pieceLength, piecesPerSecond: 2000 }])
  await newChat()
  await page.waitForSelector('.markdown', { hidden: true })
  await say('说明')
  await page.waitForFunction(() => document.querySelector('.markdown')?.textContent.endsWith('完。'))
  await ended()
}

const reference = new MarkdownIt({ html: true, linkify: true })
reference.linkify.set({ fuzzyLink: false })

/** Returns the visible content of the answer, or of the HTML that a reference parser has created from the same text. */
const contents = (html?: string) =>
  page.evaluate((html) => {
    const root = html
      ? new DOMParser().parseFromString(html, 'text/html').body
      : document.querySelector('.markdown')!
    for (const image of root.querySelectorAll('img')) image.replaceWith(image.alt || '图片')
    const texts = (selector: string) =>
      [...root.querySelectorAll(selector)].map((found) =>
        found.textContent.replace(/\s+/g, '').replaceAll('～', '~'),
      )
    return {
      headings: texts('h1, h2, h3, h4, h5, h6'),
      code: texts('pre'),
      cells: texts('th, td'),
      links: [...root.querySelectorAll('a')]
        .map(({ href, textContent }) => `${textContent.trim()} ${href}`)
        .filter((link) => /\s(?:https?|mailto):/.test(link) && !link.includes(location.origin)),
      items: root.querySelectorAll('li').length,
    }
  }, html)

test.each([
  ['docx/README.md', 7],
  ['dompurify/README.md', 97],
  ['markdown-it/README.md', 13],
  ['undici/README.md', 43],
  ['ws/README.md', 29],
  ['zod/README.md', 5],
  ['zustand/README.md', 31],
])('renders %s like a reference parser', async (name, pieceLength) => {
  const readme = readFileSync(`node_modules/${name}`, 'utf8')
  await answer(readme, pieceLength)
  expect(await contents()).toEqual(await contents(reference.render(readme)))
})

test('an answer with thousands of nested quotes is shown, also after a reload', async () => {
  await answer(`${'> '.repeat(2000)}深处`, 200)
  await page.reload()
  await page.waitForSelector('.markdown blockquote ::-p-text(深处)')
})

const diagrams = {
  flowchart: 'flowchart TD\n  A["f(x)"] --> B{好吗?}\n  B <--> C[(库)]\n  style A fill:#f9f',
  sequence: 'sequenceDiagram\n  participant 用户\n  用户->>服务: 登录<br/>请求\n  服务-->>用户: 好',
  class: 'classDiagram\n  动物 <|-- 鸭\n  class 鸭{\n    +叫()\n  }',
  state: 'stateDiagram-v2\n  [*] --> 空闲\n  空闲 --> 运行 : 开始',
  er: 'erDiagram\n  CUSTOMER ||--o{ ORDER : places',
  gantt: 'gantt\n  dateFormat YYYY-MM-DD\n  section 一\n  设计 :a1, 2026-01-01, 30d',
  pie: 'pie title 宠物\n  "狗" : 386\n  "猫" : 85',
  journey: 'journey\n  title 一天\n  section 上班\n    泡茶: 5: 我',
  gitGraph: 'gitGraph\n  commit\n  branch dev\n  commit',
  mindmap: 'mindmap\n  root((中心))\n    甲\n    乙',
  timeline: 'timeline\n  title 历史\n  2002 : 开始',
  quadrant: 'quadrantChart\n  title 象限\n  甲: [0.3, 0.6]',
  xychart: 'xychart-beta\n  x-axis ["一月", "二月"]\n  bar [50, 60]',
  requirement: 'requirementDiagram\n  requirement first {\n    id: 1\n    text: good\n  }',
  c4: 'C4Context\n  Person(a, "甲")\n  System(b, "乙")\n  Rel(a, b, "用")',
  sankey: 'sankey-beta\n\nCoal,Power,10\n',
  block: 'block-beta\n  columns 2\n  a b c d',
  packet: 'packet-beta\n  0-15: "Source"',
  kanban: 'kanban\n  todo[待办]\n    t1[写]',
  architecture: 'architecture-beta\n  service db(database)[库]\n  service s(server)[机]\n  db:R -- L:s',
}

test('each kind of diagram is rendered, and saved as a picture of twice its size', async () => {
  await answer(
    Object.values(diagrams)
      .map((source) => `\`\`\`mermaid\n${source}\n\`\`\``)
      .join('\n\n'),
    50,
  )
  await page.waitForFunction(() => !document.querySelector('.mermaid-diagram-view > pre:not(.mermaid-error)'))
  expect(
    await page.$$eval('.mermaid-error', (errors) => errors.map((error) => error.getAttribute('title'))),
  ).toEqual([])
  expect(await page.$$('.mermaid-canvas > svg')).toHaveLength(Object.keys(diagrams).length)
  const [drawn, saved] = await page.evaluate(async () => {
    const block = document.querySelector('.mermaid-diagram-container')!
    const offered = new Promise<string>((resolve) => {
      HTMLAnchorElement.prototype.click = function () {
        resolve(this.href)
      }
    })
    block.querySelector<HTMLElement>('[aria-haspopup="menu"]')!.click()
    const item = [...block.querySelectorAll('[role="menuitem"]')].find(
      ({ textContent }) => textContent === 'PNG',
    )
    ;(item as HTMLElement).click()
    const picture = new Image()
    picture.src = await offered
    await picture.decode()
    const { width, height } = block.querySelector<SVGSVGElement>('.mermaid-canvas svg')!.viewBox.baseVal
    return [
      [Math.ceil(width * 2), Math.ceil(height * 2)],
      [picture.naturalWidth, picture.naturalHeight],
    ]
  })
  expect(saved).toEqual(drawn)
})

test('code is highlighted and copied unchanged, and an answer runs no scripts and loads nothing', async () => {
  const code = Array.from({ length: 200 }, (_, at) => `const a${at} = '<b>' /* ${at}\n*/`).join('\n')
  const html =
    '<img src="https://pixel.test/x.png" onerror="document.title = 1"><a href="javascript:void 0">甲</a>'
  await answer(
    `\`\`\`ts\n${code}\n\`\`\`\n\n${html}\n\n![图](https://pixel.test/y.png)\n\n<style>*{}</style>`,
    60,
  )
  await page.waitForFunction(
    () => document.querySelectorAll('.code-block-body [style*="color"]').length > 800,
  )
  const copied = await page.evaluate(async () => {
    const texts: string[] = []
    navigator.clipboard.writeText = (text) => Promise.resolve(void texts.push(text))
    document.querySelector<HTMLElement>('.markdown .code-copy-btn')!.click()
    await Promise.resolve()
    return texts[0]
  })
  expect(copied).toBe(code)
  expect(await page.$$('.markdown :is(img, style, a)')).toEqual([])
  await page.locator('.markdown-picture::-p-text(图片)').click()
  await page.waitForSelector('.markdown img[src="https://pixel.test/x.png"]')
})
