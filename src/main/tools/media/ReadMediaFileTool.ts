/*
 * Checks a local image and returns a note with a marker for it, rather than the image data itself.
 * `effects` and `execute` resolve the path in the same way, through `pathOf`. `execute` then looks
 * at the file's type and size before it reads the content, and both file accesses go through the
 * `access` callback. Failures are thrown with a message for the model.
 */
import { stat } from 'node:fs/promises'
import { messageOf } from '../../../shared/result'
import { ignoreMissing } from '../../base/files/fileEntry'
import { withOpened } from '../../base/files/openChecked'
import type { FolderAccess } from '../../workspace/folders/folderAccess'
import { resolveToolPath } from '../../workspace/folders/pathRules'
import { BaseTool, NO_EFFECTS } from '../registry/BaseTool'
import { imageMarker, imageTypeOf, MAX_IMAGE_BYTES } from '../registry/imageMarker'
import type { CallEffects, JsonSchema, ToolContext, ToolDisplay, ToolResultRecord } from '../registry/types'

type MediaArgs = { path?: string; filePath?: string }

/** Shows a local image to the model by attaching it to the next request. */
export class ReadMediaFileTool extends BaseTool {
  readonly name = 'read_media_file'
  readonly description = '查看本地图片（png、jpg、webp、gif）：下一轮会附上给你看。'
  readonly securityLevel = 'low'
  override readonly display: ToolDisplay = { icon: 'Image', label: '查看图片' }
  override readonly showsImages = true
  override readonly needsVision = true
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: { path: { type: 'string' } },
    required: ['path'],
  }

  constructor(private readonly access: FolderAccess) {
    super()
  }

  override effects(args: MediaArgs, context: ToolContext): CallEffects {
    try {
      return { ...NO_EFFECTS, reads: [pathOf(args, context)] }
    } catch {
      return NO_EFFECTS // the call will fail with an error for this path
    }
  }

  async execute(args: MediaArgs, context: ToolContext = {}): Promise<ToolResultRecord> {
    const path = pathOf(args, context)
    // Runs a file access under the folder rules and gives its errors a common prefix. A missing
    // file isn't such an error: it arrives as undefined and gets its own message below.
    const read = <Value>(work: () => Promise<Value>) =>
      this.access({ path, use: 'read', asked: context.askedFolders }, work).catch((error: unknown) => {
        throw new Error(`读取图片失败: ${messageOf(error)}`, { cause: error })
      })
    const file = await read(() => stat(path).catch(ignoreMissing))
    if (!file) throw new Error(`图片不存在: ${path}`)
    if (!file.isFile()) throw new Error(`不是文件: ${path}`)
    if (file.size === 0) throw new Error(`图片是空文件: ${path}`)
    // Checked before reading, so that a huge file is never loaded into memory.
    if (file.size > MAX_IMAGE_BYTES) throw new Error(`图片超过 6 MB，请先缩小它再查看: ${path}`)
    // A command may have put a link there since the path was checked.
    const checkPlace = (place: string) => void resolveToolPath(place, context, 'read')
    const bytes = await read(() => withOpened(path, checkPlace, (opened) => opened.readFile()))
    // The type comes from the bytes, not the extension, so an HTML error page saved as `.png` is
    // refused.
    const image = imageTypeOf(bytes)
    if (!image) throw new Error(`不支持的图片格式（仅支持 png/jpg/jpeg/webp/gif）: ${path}`)
    return {
      success: true,
      path,
      mediaType: image.mimeType,
      sizeBytes: file.size,
      note: `图片会在下一轮附上。${imageMarker(path, bytes)}`,
    }
  }
}

/**
 * `filePath` only counts if `path` is null or undefined. A blank `path` is an error even if
 * `filePath` is set.
 */
function pathOf({ path, filePath }: MediaArgs, context: ToolContext): string {
  const named = (path ?? filePath ?? '').trim()
  if (!named) throw new Error('缺少 path 参数（要读取的图片路径）')
  return resolveToolPath(named, context, 'read')
}
