import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Protocol } from 'devtools-protocol'
import type { BrowserPipe, PipeSession } from './browserPipe'

/**
 * Called when a page offers a file. Returns undefined to refuse it, or a function that takes the temporary file, which is
 * deleted afterwards. Its path is undefined if the download has failed.
 */
export type TakeDownload = (name: string) => ((path: string | undefined) => Promise<void>) | undefined

/** Passes the files that pages offer to their takers. Downloads of all other pages are cancelled. */
export async function passDownloads(
  browser: BrowserPipe,
  folder: string,
  takers: ReadonlyMap<PipeSession, TakeDownload>,
): Promise<void> {
  const running = new Map<string, (isComplete: boolean) => void>()
  const follow = async ({ guid, frameId, suggestedFilename }: Protocol.Browser.DownloadWillBeginEvent) => {
    const path = join(folder, guid)
    const ended = new Promise<boolean>((resolve) => running.set(guid, resolve))
    try {
      const take = (await takerOf(frameId, takers))?.(suggestedFilename)
      if (take) await take((await ended) ? path : undefined)
      else await browser.send('Browser.cancelDownload', { guid })
    } finally {
      running.delete(guid)
      await rm(path, { force: true })
    }
  }
  browser.on('Browser.downloadWillBegin', (download) => void follow(download).catch(() => {})) // the page or browser was closed
  browser.on('Browser.downloadProgress', ({ guid, state }) => {
    if (state !== 'inProgress') running.get(guid)?.(state === 'completed')
  })
  await rm(folder, { recursive: true, force: true }) // left by a program that was killed
  const behavior = { behavior: 'allowAndName', downloadPath: folder, eventsEnabled: true } as const
  await browser.send('Browser.setDownloadBehavior', behavior)
}

async function takerOf(
  frameId: string,
  takers: ReadonlyMap<PipeSession, TakeDownload>,
): Promise<TakeDownload | undefined> {
  const contains = ({ frame, childFrames = [] }: Protocol.Page.FrameTree): boolean =>
    frame.id === frameId || childFrames.some(contains)
  for (const [session, take] of takers) {
    const tree = await session.send('Page.getFrameTree').catch(() => undefined) // the page may be closed
    if (tree && contains(tree.frameTree)) return take
  }
  return undefined
}
