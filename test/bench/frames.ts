/*
 * Streams a long scripted answer in two conversations and counts the slow frames of the page. The
 * first conversation moves out of view when the second one is begun. Frames are timed inside the
 * page, from the second answer's first visible content until a while after its end, and a single
 * slow one fails the measurement.
 */
import { ModelService } from '../modelService'
import { Program } from '../program'
import { connectModel, register } from '../user'
import { report } from './figures'

/**
 * With pieces of 3 characters this makes 15,000 characters per second for an answer.
 */
const tokensPerSecond = 5000
const maxFrameMs = 50
/** The page changes a lot when an answer ends. */
const framesAfterEnd = 30

/** Measures the frame times while two conversations stream, one of them visible. */
export async function measureFrames(): Promise<boolean> {
  const model = await ModelService.start()
  const program = await Program.start({
    environment: { OPENAI_BASE_URL: model.baseUrl, OPENAI_API_KEY: 'none' },
  })
  const { page } = program
  try {
    model.play([{ text: longAnswer(), pieceLength: 3, piecesPerSecond: tokensPerSecond }])
    await register(page)
    await connectModel(page)
    for (const goal of ['第一件事', '第二件事']) {
      // Each answer must have begun to show before the loop goes on, so the first is under way
      // when the second chat is opened.
      await page.evaluate(() => document.dispatchEvent(new CustomEvent('menu:file:new-chat')))
      await page.locator('.composer textarea').fill(goal)
      await page.keyboard.press('Enter')
      await page.waitForSelector('.markdown')
    }
    const frames = await page.evaluate(async (framesAfterEnd) => {
      // The only heading of the answer is its last line, so an h1 means that the end has been
      // rendered.
      const isOver = () =>
        !document.querySelector('.composer-stop') && document.querySelector('.markdown h1') !== null
      const frames: number[] = []
      let last = performance.now()
      // The counter falls only in frames where the answer is over. Streaming frames are recorded
      // without using it up.
      for (let left = framesAfterEnd; left > 0; left -= isOver() ? 1 : 0) {
        await new Promise(requestAnimationFrame)
        frames.push(performance.now() - last)
        last = performance.now()
      }
      return frames
    }, framesAfterEnd)
    const slow = frames.filter((ms) => ms > maxFrameMs).length
    console.log(`两个任务各以每秒 ${tokensPerSecond} 个 token 输出：${frames.length} 帧`)
    return report(`超过 ${maxFrameMs} ms 的帧`, slow, 0, '帧')
  } finally {
    await program.discard()
    await model.stop()
  }
}

/** Returns an answer with every kind of content, each of them long. */
function longAnswer(): string {
  // The parts are joined with one line break. A part that ends with its own break is thus followed
  // by a blank line, which separates paragraphs. Table rows have none, because a blank line would
  // end the table.
  const lines = (count: number, line: (at: number) => string) =>
    Array.from({ length: count }, (_, at) => line(at))
  return [
    ...lines(150, (at) => `第 ${at} 段说明，**要点**和 \`代码\` 都有。\n`),
    '| 序号 | 名称 | 价格 |\n|---|---|---|',
    ...lines(1000, (at) => `| ${at} | 商品 ${at} | ¥${at * 3}.00 |`),
    '\n```ts',
    ...lines(600, (at) => `export const value${at} = compute(${at})`),
    '```\n',
    ...lines(300, (at) => `${at + 1}. 第 ${at} 件要做的事\n   - 细节`),
    '\n# 完',
  ].join('\n')
}
