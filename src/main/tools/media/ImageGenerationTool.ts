/*
 * Turns a prompt into image files, either through an HTTP image API or as SVG placeholders drawn
 * locally. `execute` fills in the defaults, starts one deadline for the network steps and asks for
 * the output folder, then hands a complete request to `generate`, which chooses the source. Both
 * routes save through `saveImages`. The helpers throw on failure, and `execute` alone turns such
 * errors into a result with `success: false`.
 */
import { randomBytes } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { deployment } from '../../../shared/deployment'
import type { JsonRecord } from '../../../shared/record'
import { causeOf, messageOf } from '../../../shared/result'
import type { ResolveOutputDir } from '../../workspace/folders/outputFolder'
import { BaseTool, NO_EFFECTS } from '../registry/BaseTool'
import type { JsonSchema, ToolContext, ToolDisplay, ToolResultRecord } from '../registry/types'
import { placeholderImages } from './placeholderImages'

type ImageArgs = {
  prompt: string
  size?: string
  n?: number
  format?: string
  engine?: string
  style?: string
}

/**
 * The arguments once defaults are filled in, so the helpers below don't need fallbacks of their
 * own.
 */
type ImageRequest = Required<ImageArgs> & { signal: AbortSignal }

/**
 * Covers the API request and the downloads together. The timeout message in `execute` spells out
 * the 60 seconds, so both have to change together.
 */
const timeoutMs = 60_000
const maxImages = 10

const optionalText = z.string().nullish()
/**
 * Missing `data` becomes an empty list, which `generate` reports as an answer without images.
 * Fields of an entry may be null as well as absent.
 */
const apiResponse = z.object({
  created: z.number().optional(),
  data: z
    .array(z.object({ url: optionalText, b64_json: optionalText, revised_prompt: optionalText }))
    .default([]),
})

export class ImageGenerationTool extends BaseTool {
  readonly name = 'image-gen'
  readonly description = '按描述生成图像并存为文件，files 是它们的路径，可放进文档和网页。'
  readonly securityLevel = 'low'
  override readonly display: ToolDisplay = { icon: 'Image', label: '生成图像' }
  /**
   * Also makes `onlyReads` false, which the low security level alone would leave true.
   */
  override readonly makesDocuments = true
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      prompt: { type: 'string' },
      size: {
        type: 'string',
        enum: ['256x256', '512x512', '1024x1024', '1792x1024'],
        description: '默认 1024x1024',
      },
      n: { type: 'number', description: '数量，默认 1' },
      format: {
        type: 'string',
        enum: ['url', 'b64_json', 'file'],
        description: '默认 url：文件之外还给出地址',
      },
      engine: {
        type: 'string',
        enum: ['dall-e-3', 'dall-e-2', 'builtin'],
        description: '默认 dall-e-3；builtin 只生成占位图',
      },
      style: {
        type: 'string',
        enum: ['vivid', 'natural'],
        description: '仅 dall-e-3，默认 vivid',
      },
    },
    required: ['prompt'],
  }

  constructor(
    private readonly resolveOutputDir: ResolveOutputDir,
    private readonly fallbackDir: string,
  ) {
    super()
  }

  override effects() {
    return { ...NO_EFFECTS, usesNetwork: true }
  }

  async execute(args: ImageArgs, context: ToolContext = {}): Promise<ToolResultRecord> {
    const { prompt, size, n, format, engine, style } = args
    // Kept apart from the combined signal, so that the catch block can tell a timeout from a
    // cancelled task.
    const late = AbortSignal.timeout(timeoutMs)
    // `||` also replaces empty texts and an `n` of 0. The count is rounded and then limited: 2.6
    // gives 3, -4 gives 1 and 50 gives 10.
    const request: ImageRequest = {
      prompt,
      size: size || '1024x1024',
      n: Math.min(Math.max(Math.round(n || 1), 1), maxImages),
      format: format || 'url',
      engine: engine || 'dall-e-3',
      style: style || 'vivid',
      signal: context.signal ? AbortSignal.any([context.signal, late]) : late,
    }
    try {
      const { dir, reason } = await this.resolveOutputDir(context, { fallbackDir: this.fallbackDir })
      const answer = await generate(request, dir)
      return { success: true, ...answer, ...(reason && { note: reason }) }
    } catch (error) {
      // The deadline is checked first, because an aborted request would otherwise surface with a
      // general abort message.
      return { success: false, error: late.aborted ? '图像生成超时（60s）' : messageOf(causeOf(error)) }
    }
  }
}

async function generate(request: ImageRequest, folder: string): Promise<JsonRecord> {
  const { engine, format, prompt } = request
  const key = process.env.OPENAI_API_KEY || process.env.QUORVEL_IMAGE_API_KEY
  // Without a key, a request for any engine ends in placeholders instead of an error.
  if (engine === 'builtin' || !key) return generateBuiltin(request, folder)
  const { created, data } = await requestImages(request, key)
  if (data.length === 0) throw new Error('图像生成 API 没有返回图像')
  // An empty `url` falls back to the data. Entries with neither field are dropped, so there can be
  // fewer files than entries.
  const sources = data
    .map(({ url, b64_json }) => url || b64_json)
    .filter((source) => typeof source === 'string')
  // A function, so that each branch below decides what a failure means. All images are read before
  // the first is written, so a failed download leaves no files behind.
  const save = async () => {
    const images = await Promise.all(sources.map((source) => readImage(source, request.signal)))
    return saveImages(images, { folder, prompt, extension: 'png' })
  }
  // The files are always saved, because a model can't read image data as text.
  if (format !== 'url' || !data.every(({ url }) => url)) return { engine, files: await save() }
  const images = data.map(({ url, revised_prompt }) => ({ url, revisedPrompt: revised_prompt }))
  const files = await save().catch(() => undefined) // not required, because the URLs stay valid for about an hour
  return { engine, created, ...(files && { files }), images }
}

async function generateBuiltin(request: ImageRequest, folder: string): Promise<JsonRecord> {
  const { engine, prompt, size, n, format } = request
  const images = placeholderImages(prompt, size, n)
  const notice =
    engine === 'builtin'
      ? '内置引擎只生成写有提示词的占位图，不是真正的图像'
      : '未配置 API Key，使用内置占位图生成'
  const files = await saveImages(
    images.map(({ svg }) => svg),
    { folder, prompt, extension: 'svg' },
  )
  // Names the engine that was really used, even if another one was requested.
  return { engine: 'builtin', notice, files, ...(format !== 'file' && { images }) }
}

async function requestImages(request: ImageRequest, key: string): Promise<z.output<typeof apiResponse>> {
  const { engine, prompt, n, size, style, format, signal } = request
  // Trailing slashes are removed, so a base ending in `/v1/` doesn't lead to
  // `/v1//images/generations`.
  const base = (process.env.OPENAI_BASE_URL || deployment.imageApiBaseUrl).replace(/\/+$/, '')
  const response = await fetch(`${base}/images/generations`, {
    method: 'POST',
    headers: { authorization: `Bearer ${key}`, 'content-type': 'application/json' },
    body: JSON.stringify({
      model: engine,
      prompt,
      n,
      size,
      response_format: format === 'b64_json' ? 'b64_json' : 'url',
      ...(engine === 'dall-e-3' && { style }),
    }),
    signal,
  })
  if (!response.ok) throw new Error(`图像生成 API 错误 (${response.status}): ${await response.text()}`)
  return apiResponse.parse(await response.json())
}

/** Returns an image from its URL or its base64 data. */
async function readImage(source: string, signal: AbortSignal): Promise<Uint8Array> {
  // A URL contains a colon, which the base64 pattern doesn't allow, so it goes on to the download.
  // Plain base64 has no comma: `indexOf` gives -1 and the slice starts at 0, which keeps the whole
  // text.
  if (source.startsWith('data:') || /^[\w+/]+=*$/.test(source))
    return Buffer.from(source.slice(source.indexOf(',') + 1), 'base64')
  const response = await fetch(source, { signal })
  if (!response.ok) throw new Error(`图像下载失败 (${response.status})`)
  return new Uint8Array(await response.arrayBuffer())
}

async function saveImages(
  images: (Uint8Array | string)[],
  { folder, prompt, extension }: { folder: string; prompt: string; extension: string },
): Promise<string[]> {
  await mkdir(folder, { recursive: true })
  // Slashes and dots become underscores, so a prompt can't lead out of the folder: `a/b` gives
  // `a_b`.
  const name = prompt.replace(/[^A-Za-z0-9\u4e00-\u9fff]/g, '_').slice(0, 50)
  return Promise.all(
    images.map(async (image, index) => {
      // The index separates the images of one call, and the random part keeps a repeated prompt
      // from overwriting earlier files.
      const path = join(folder, `${name}_${index}_${randomBytes(4).toString('hex')}.${extension}`)
      await writeFile(path, image)
      return path
    }),
  )
}
