import { mkdir, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { messageOf } from '../../../shared/result'
import { ignoreAbsent } from '../../base/files/fileEntry'
import { capturePage, type HiddenPages } from '../../desktop/browser/hiddenPages'
import { makeNotesFolder } from '../../workspace/folders/makeNotesFolder'
import { resolveToolPath, workspaceOf } from '../../workspace/folders/pathRules'
import { BaseTool, NO_EFFECTS } from '../registry/BaseTool'
import { imageMarker, MAX_IMAGE_BYTES } from '../registry/imageMarker'
import { isMadeByTask } from '../registry/isMadeByTask'
import type { JsonSchema, ToolContext, ToolDisplay, ToolResultRecord } from '../registry/types'

type ScreenshotArgs = { url?: string; width?: number; height?: number; waitMs?: number; outputPath?: string }

export class ScreenshotPageTool extends BaseTool {
  readonly name = 'screenshot-page'
  readonly description =
    '对指定的 http(s) 页面截图并保存为 PNG，用于前端 UI 的视觉自检。写完/改完页面后调用它截图：截图会在下一轮作为视觉输入自动附给你，可与设计参考图逐项对比（布局/间距/配色/字号/圆角/组件层级）后再修正。要求页面已经通过 dev server 或静态服务可访问（如 http://localhost:5173）。'
  readonly securityLevel = 'medium'
  override readonly display: ToolDisplay = { icon: 'Image', label: '截图' }
  override readonly showsImages = true
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      url: {
        type: 'string',
        description: '要截图的页面地址，必须以 http:// 或 https:// 开头且当前可访问',
      },
      width: { type: 'number', description: '视口宽度（像素），默认 1440' },
      height: { type: 'number', description: '视口高度（像素），默认 900' },
      waitMs: { type: 'number', description: '页面加载完成后的额外等待毫秒数（等字体/动画稳定），默认 1200' },
      outputPath: { type: 'string', description: '可选：PNG 保存路径；默认保存到工作区 .quorvel/ref/ 下' },
    },
    required: ['url'],
  }

  constructor(private readonly pages: HiddenPages) {
    super()
  }

  override effects() {
    return { ...NO_EFFECTS, usesNetwork: true, isLook: true }
  }

  async execute(args: ScreenshotArgs, context: ToolContext = {}): Promise<ToolResultRecord> {
    const { signal } = context
    const url = (args.url ?? '').trim()
    if (!/^https?:\/\//i.test(url))
      throw new Error(`url 必须是 http:// 或 https:// 开头的地址，收到: ${url || '(空)'}`)
    const width = within(args.width || 1440, 320, 3840)
    const height = within(args.height || 900, 240, 2160)
    const waitMs = within(args.waitMs ?? 1200, 0, 15_000)
    try {
      const path = await placeFor(args.outputPath?.trim(), context)
      const png = await capturePage(this.pages, url, {
        width,
        height,
        waitMs,
        signal,
        mostBytes: MAX_IMAGE_BYTES,
      })
      if (png.length === 0) throw new Error('capturePage 返回了空图像（页面可能未渲染完成）')
      await mkdir(dirname(path), { recursive: true })
      await writeFile(path, png)
      return {
        success: true,
        path,
        url,
        viewport: `${width}x${height}`,
        sizeBytes: png.length,
        note: `已截图并加入视觉上下文，下一轮你会"看到"这张截图。请把它与你实现的目标（或用户提供的设计参考图）逐项对比，列出差异后继续修正，直到一致。${imageMarker(path)}`,
      }
    } catch (error) {
      throw new Error(signal?.aborted ? '任务已取消，跳过截图' : `截图失败: ${messageOf(error)}`, {
        cause: error,
      })
    }
  }
}

/** Where the picture goes: never over one that was there before the task. */
async function placeFor(wanted: string | undefined, context: ToolContext): Promise<string> {
  if (!wanted) {
    const folder = await makeNotesFolder(join(workspaceOf(context), '.quorvel'), 'ref')
    return join(folder, `shot-${Date.now()}.png`)
  }
  const path = resolveToolPath(/\.png$/i.test(wanted) ? wanted : `${wanted}.png`, context, 'write')
  const present = await stat(path).catch(ignoreAbsent)
  if (present && !isMadeByTask(present, context))
    throw new Error(`已有同名文件，请换一个 outputPath: ${path}`)
  return path
}

function within(value: number, least: number, most: number): number {
  return Math.min(Math.max(Math.round(value), least), most)
}
