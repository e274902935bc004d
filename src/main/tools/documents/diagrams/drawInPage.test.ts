/*
 * Draws diagrams in a hidden page with a real profile folder, and checks both the scale of the
 * picture and the error for a broken source.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { HiddenPages } from '../../../desktop/browser/hiddenPages'
import { imageSize } from '../pictures/imageSize'
import { drawInPage } from './drawInPage'

const profile = mkdtempSync(join(tmpdir(), 'diagrams-'))
const pages = new HiddenPages(profile)
// The pages must be closed before their profile is deleted, because a running browser may still
// hold files there.
afterAll(async () => {
  await pages.close()
  rmSync(profile, { recursive: true, force: true, maxRetries: 5 })
})

it('draws a diagram in high resolution and reports an error in the source', async () => {
  const { png, width } = await drawInPage(pages, 'graph LR\n A[用户登录] -->|密码正确| B[进入系统]')
  expect(width).toBeGreaterThan(200)
  // `width` is the display width, and the picture has two pixels for each unit of it.
  expect(imageSize(png, 'png')).toMatchObject({ width: width! * 2 })
  await expect(drawInPage(pages, 'graph TD\n A[[[')).rejects.toThrow(/line 2/)
})
