import type { HiddenPages } from '../../../desktop/browser/hiddenPages'
import type { PipeSession } from '../../../desktop/browser/browserPipe'
import type { Picture } from './readPicture'

export interface Drawing {
  png: Buffer
  /** The width at which the picture is shown, in pixels. */
  width?: number
}

const timeoutMs = 20_000
/** Pictures have twice the pixels of their shown size, up to a limit above which office programs become slow. */
const maxScale = 2
const maxSideLength = 6000

/**
 * Renders a script's output in a hidden page and returns it as PNG. The page has no network access, so that drawn
 * content can't send requests. `show` returns a script that resolves to the picture's size. Rejects if the script
 * throws.
 */
export async function drawOffline(
  pages: HiddenPages,
  show: (session: PipeSession) => Promise<string>,
): Promise<Drawing> {
  const page = await pages.open({ width: 1200, height: 900 })
  const timer = setTimeout(() => void page.close(), timeoutMs)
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
      const { description, value } = exceptionDetails.exception ?? {} // a thrown text has only a value
      throw new Error(String(description ?? value ?? exceptionDetails.text).split('\n')[0])
    }
    const { width, height } = result.value as { width: number; height: number }
    const scale = Math.min(maxScale, maxSideLength / Math.max(width, height))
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

/** Converts a picture that office programs don't support, such as SVG, to PNG. Scripts in the picture don't run. */
export async function drawPicture(pages: HiddenPages, { type, bytes }: Picture): Promise<Drawing> {
  const address = `data:${type};base64,${bytes.toString('base64')}`
  return drawOffline(pages, async () => `(${showPicture})(${JSON.stringify(address)})`)
}

/** The source of a function that runs in the page, so it can't use anything from this module. */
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
