import type { HiddenPages } from '../../../desktop/browser/hiddenPages'
import type { PipeSession } from '../../../desktop/browser/browserPipe'
import type { Picture } from './readPicture'

export interface Drawing {
  png: Buffer
  /** As wide as it is shown, in pixels. */
  width?: number
}

const longestMs = 20_000
/** Twice the size on paper, but no picture that an office program gets slow with. */
const sharpness = 2
const longestSide = 6000

/**
 * Takes a picture of what a script shows, in a page of its own without a network: what the drawing makes the browser do
 * reaches nothing else. `show` returns the picture's size; rejects with what is wrong in it.
 */
export async function drawOffline(
  pages: HiddenPages,
  show: (session: PipeSession) => Promise<string>,
): Promise<Drawing> {
  const page = await pages.open({ width: 1200, height: 900 })
  const timer = setTimeout(() => void page.close(), longestMs)
  const { session } = page
  try {
    await session.send('Network.enable')
    await session.send('Network.emulateNetworkConditions', {
      offline: true,
      latency: 0,
      downloadThroughput: 0,
      uploadThroughput: 0,
    })
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression: await show(session),
      awaitPromise: true,
      returnByValue: true,
    })
    if (exceptionDetails) {
      const problem = exceptionDetails.exception?.description ?? exceptionDetails.text
      throw new Error(problem.split('\n')[0])
    }
    const { width, height } = result.value as { width: number; height: number }
    const scale = Math.min(sharpness, longestSide / Math.max(width, height))
    const { data } = await session.send('Page.captureScreenshot', {
      format: 'png',
      captureBeyondViewport: true,
      clip: { x: 0, y: 0, width, height, scale },
    })
    return { png: Buffer.from(data, 'base64'), width }
  } finally {
    clearTimeout(timer)
    await page.close()
  }
}

/** Draws a picture of a kind that office programs don't show, such as SVG. Its scripts don't run. */
export async function drawPicture(pages: HiddenPages, { type, bytes }: Picture): Promise<Drawing> {
  const address = `data:${type};base64,${bytes.toString('base64')}`
  return drawOffline(pages, async () => `(${showPicture})(${JSON.stringify(address)})`)
}

/** Runs in the page, so it stands on nothing outside itself. */
const showPicture = `async (address) => {
  const picture = new Image()
  picture.src = address
  await picture.decode().catch(() => {
    throw '图片已损坏'
  })
  document.body.style.margin = 0
  picture.style.display = 'block'
  document.body.append(picture)
  return { width: Math.ceil(picture.width), height: Math.ceil(picture.height) }
}`
