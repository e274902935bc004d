/*
 * Tests `readPicture` together with the real drawing code, on a temporary folder, a simulated web
 * and hidden browser pages. All tests share `access`, so files must be written to `folder` and
 * replies registered on `web` before a picture is read.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { MockAgent } from 'undici'
import { afterAll, expect, it } from 'vitest'
import { HiddenPages } from '../../../desktop/browser/hiddenPages'
import { drawPicture } from './drawOffline'
import { imageSize, parsePictureUri } from './imageSize'
import { readPicture } from './readPicture'

const folder = mkdtempSync(join(tmpdir(), 'pictures-'))
const pages = new HiddenPages(join(folder, 'browser'))
const web = new MockAgent()
// Without this, a request that no test has registered would go out to the real network.
web.disableNetConnect()
afterAll(async () => {
  // The pages close before the folder is removed, because their browser folder lies inside it.
  await pages.close()
  await web.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

const png = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg=='
const access = {
  resolvePath: (path: string) => join(folder, path),
  drawPicture: (picture: Parameters<typeof drawPicture>[1]) => drawPicture(pages, picture),
  network: async () => web,
}

it('detects the type of a picture by its content, whatever its source', async () => {
  writeFileSync(join(folder, '一 张.jpg'), png, 'base64')
  const site = web.get('https://example.com')
  site.intercept({ path: '/a' }).reply(200, Buffer.from(png, 'base64'))
  // The first two sources are the same file, which holds PNG data despite its .jpg name. The
  // encoded path is found only after decoding.
  for (const source of ['一 张.jpg', '%E4%B8%80%20%E5%BC%A0.jpg', 'https://example.com/a'])
    expect(await readPicture(source, access)).toBe(`data:image/png;base64,${png}`)
})

// Drawings have twice the shown size: 80 becomes 160 pixels. An SVG with only a viewBox fills the
// page's width of 1200 and becomes 2400, still below the limit of 6000.
it.each([
  ['width="80" height="40"', 80, 160],
  ['viewBox="0 0 800 400"', 1200, 2400], // limited to the maximum size
])('converts an SVG image with %s, because Word doesn’t support it', async (size, width, pixels) => {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" ${size}><circle r="9"/></svg>`
  const drawn = parsePictureUri(await readPicture(`data:image/svg+xml,${encodeURIComponent(svg)}`, access))
  expect(drawn.width).toBe(width)
  expect(imageSize(drawn.data, 'png')).toEqual({ width: pixels, height: pixels / 2 })
})

// The WebP source has a valid start, so it passes type detection and fails only when the browser
// decodes it. The 404 message arrives wrapped in the general download error, which a substring
// match accepts.
it.each([
  ['none.png', '文件不存在'],
  ['text.png', '不是图片'],
  ['data:image/webp,RIFF0000WEBP-------------------', '图片已损坏'],
  ['https://example.com/gone', '服务器回答 404'],
  ['http://127.0.0.1/a.png', '下载失败'],
])('explains why the picture at %s can’t be read', async (source, problem) => {
  writeFileSync(join(folder, 'text.png'), 'text')
  web.get('https://example.com').intercept({ path: '/gone' }).reply(404)
  await expect(readPicture(source, access)).rejects.toThrow(problem)
})
