/*
 * Captures a web page or a local HTML file in a hidden page and saves it as a PNG. `execute` turns
 * the argument into a loadable address, limits the viewport, and checks the output path both
 * before and after the capture. For pages that the task could have made itself, each request
 * passes through `sentByPage`, and the hosts it refuses are named in the result's note. That note
 * also carries the marker for the saved image.
 */
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '../../../shared/result'
import { ignoreMissing } from '../../base/files/fileEntry'
import { writeWhole } from '../../base/files/writeWhole'
import { capturePage, type HiddenPages, type PageRequest } from '../../desktop/browser/hiddenPages'
import { writeTaskNote } from '../../workspace/folders/ownNotes'
import { resolveToolPath, workspaceOf } from '../../workspace/folders/pathRules'
import { BaseTool, NO_EFFECTS, NO_REACH } from '../registry/BaseTool'
import { imageMarker, MAX_IMAGE_BYTES } from '../registry/imageMarker'
import { createdByTask } from '../registry/createdByTask'
import type {
  JsonSchema,
  Reach,
  Sending,
  ToolContext,
  ToolDisplay,
  ToolResultRecord,
} from '../registry/types'
import { findSentSecret } from '../registry/findSentSecret'
import { dataSentTo, reachOfVisits } from '../registry/sendings'

type ScreenshotArgs = { url?: string; width?: number; height?: number; waitMs?: number; outputPath?: string }

export class ScreenshotPageTool extends BaseTool {
  readonly name = 'screenshot-page'
  readonly description = '给网页截图并存为 PNG，下一轮会附上给你看。'
  readonly securityLevel = 'medium'
  override readonly display: ToolDisplay = { icon: 'Image', label: '截图' }
  override readonly showsImages = true
  override readonly needsVision = true
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      url: {
        type: 'string',
        description: 'http(s) 地址，或 HTML 文件的路径（不需要服务器）',
      },
      width: { type: 'number', description: '默认 1440' },
      height: { type: 'number', description: '默认 900' },
      waitMs: { type: 'number', description: '加载完成后再等的毫秒数，默认 1200' },
      outputPath: { type: 'string', description: 'PNG 的保存路径，默认在工作区的 .quorvel/ref/ 下' },
    },
    required: ['url'],
  }

  constructor(
    private readonly pages: HiddenPages,
    /** Returns a URL at which a local HTML file can be loaded. */
    private readonly serveLocalFile: (page: string, workFolder: string) => string,
  ) {
    super()
  }

  override effects() {
    return { ...NO_EFFECTS, usesNetwork: true, isReadOnlyCommand: true }
  }

  /**
   * Trims the address as `execute` does, so that both judge the same text. A local file counts as
   * no reach.
   */
  override reachOf({ url }: ScreenshotArgs, context: ToolContext): Reach {
    const address = url?.trim() ?? ''
    return isWebAddress(address) ? reachOfVisits([address], context) : NO_REACH
  }

  async execute(args: ScreenshotArgs, context: ToolContext = {}): Promise<ToolResultRecord> {
    const { signal } = context
    const url = (args.url ?? '').trim()
    // Resolved outside the try block, so that an error about the argument itself keeps its wording
    // without the screenshot prefix.
    const address = isWebAddress(url)
      ? url
      : this.serveLocalFile(await pageFile(url, context), workspaceOf(context))
    // A width or height of 0 means the default, while a `waitMs` of 0 is kept as no waiting. A
    // width of 100 becomes 320.
    const width = clamp(args.width || 1440, 320, 3840)
    const height = clamp(args.height || 900, 240, 2160)
    const waitMs = clamp(args.waitMs ?? 1200, 0, 15_000)
    // A page that the task has written or serves could send off what the task has read.
    const isOwnPage = dataSentTo(address).length === 0
    const blocked = new Set<string>()
    // Lives for one capture, so pieces are only put together across the requests of the same page
    // load.
    const earlier = new Map<string, string>()
    const mayRequest = (request: PageRequest) => {
      const [sent] = sentByPage(request, earlier, context)
      if (sent) blocked.add(sent.to)
      return !sent
    }
    try {
      // The first check fails early, before a page is loaded for nothing.
      const checkOutputPath = () => resolveOutputPath(args.outputPath?.trim(), context)
      await checkOutputPath()
      const png = await capturePage(this.pages, address, {
        width,
        height,
        waitMs,
        signal,
        mostBytes: MAX_IMAGE_BYTES,
        ...(isOwnPage && { mayRequest }),
      })
      if (png.length === 0) throw new Error('capturePage 返回了空图像（页面可能未渲染完成）')
      const wanted = await checkOutputPath() // again, because another file or a link may be there by now
      const path = wanted ?? (await saveInWorkspace(png, context))
      if (wanted) await writeWhole(wanted, Buffer.from(png))
      return {
        success: true,
        path,
        url,
        viewport: `${width}x${height}`,
        sizeBytes: png.length,
        note: `${blockedNote([...blocked].sort())}截图会在下一轮附上。${imageMarker(path, png)}`,
      }
    } catch (error) {
      // A cancelled task can make the capture fail with various errors, so the signal decides the
      // message.
      throw new Error(signal?.aborted ? '任务已取消，跳过截图' : `截图失败: ${messageOf(error)}`, {
        cause: error,
      })
    }
  }
}

const maxAddressLength = 1000

/** The maximum length of all addresses that a page requests from one host. */
const maxAddressesLength = 10_000

/**
 * Returns where a page of the task sends data. Short queries are allowed, as for weather data. `earlier` collects the
 * requests to each host, because a page could send something in pieces.
 */
function sentByPage(
  { url, method }: PageRequest,
  earlier: Map<string, string>,
  { workspacePath = '' }: ToolContext,
): Sending[] {
  // Other schemes, such as `data:`, aren't judged here and are let through.
  if (!isWebAddress(url)) return []
  const { host, pathname, search, searchParams } = new URL(url)
  // The values are joined without their names, so `?a=correct&b=horse` reads `correcthorse`. A
  // query without values, such as `?correct`, is taken whole.
  const values = [...searchParams.values()].join('') || search
  // Requests for `/correct`, `/horse` and `/7` add up to `correcthorse7`, in which the secret can
  // be found although no single request contains it.
  const all = (earlier.get(host) ?? '') + pathname.split('/').at(-1) + values
  // Stored before the decision, so refused requests count towards the total too.
  earlier.set(host, all)
  const isShort = url.length <= maxAddressLength && all.length <= maxAddressesLength
  // Other methods can carry a body, so they count as sending at any length.
  const isFetching = /^(?:GET|HEAD|OPTIONS)$/.test(method) && isShort
  const hasSecret = [url, all].some((text) => findSentSecret(text, workspacePath))
  return !isFetching || hasSecret ? dataSentTo(url) : []
}

const blockedNote = (hosts: readonly string[]) =>
  hosts.length > 0 ? `页面要把内容发到 ${hosts.join('、')}，截图时没有放行。` : ''

const isWebAddress = (url: string) => /^https?:\/\//i.test(url)

async function pageFile(url: string, context: ToolContext): Promise<string> {
  const path = url && resolveToolPath(url.replace(/^file:\/\//i, ''), context, 'read')
  const found = path ? await stat(path).catch(ignoreMissing) : undefined
  if (!found?.isFile())
    throw new Error(`url 必须是 http(s) 地址，或已有的 HTML 文件的路径，收到: ${url || '(空)'}`)
  return path
}

const saveInWorkspace = (png: Uint8Array, context: ToolContext) =>
  writeTaskNote(join(workspaceOf(context), '.quorvel'), ['ref', `shot-${Date.now()}.png`], Buffer.from(png))

/** Returns the requested path for the image. Throws if a file exists there that the task hasn't created. */
async function resolveOutputPath(
  wanted: string | undefined,
  context: ToolContext,
): Promise<string | undefined> {
  if (!wanted) return undefined
  // The extension is added before the lookup, so that the check applies to the file that will be
  // written: `design` is checked as `design.png`.
  const path = resolveToolPath(/\.png$/i.test(wanted) ? wanted : `${wanted}.png`, context, 'write')
  const present = await stat(path).catch(ignoreMissing)
  // Files that this task created may be replaced, so a screenshot can be repeated under the same
  // path.
  if (present && !createdByTask(context)(path, present))
    throw new Error(`已有同名文件，请换一个 outputPath: ${path}`)
  return path
}

function clamp(value: number, least: number, most: number): number {
  return Math.min(Math.max(Math.round(value), least), most)
}
