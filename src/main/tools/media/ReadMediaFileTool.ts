import { readFile, stat } from 'node:fs/promises'
import { messageOf } from '../../../shared/result'
import { ignoreAbsent } from '../../base/files/fileEntry'
import type { FolderAccess } from '../../workspace/folders/folderAccess'
import { resolveToolPath } from '../../workspace/folders/pathRules'
import { BaseTool, NO_EFFECTS } from '../registry/BaseTool'
import { imageMarker, imageTypeOf, MAX_IMAGE_BYTES } from '../registry/imageMarker'
import type { CallEffects, JsonSchema, ToolContext, ToolDisplay, ToolResultRecord } from '../registry/types'

type MediaArgs = { path?: string; filePath?: string }

/** Shows the model an image. Its content travels with the next request. */
export class ReadMediaFileTool extends BaseTool {
  readonly name = 'read_media_file'
  readonly description =
    '读取本地图片文件（png/jpg/jpeg/webp/gif），把它作为视觉输入交给模型查看。返回图片路径与元信息，图片内容会在下一轮请求中自动附上，你因此可以直接"看到"这张图。典型用途：查看用户上传的设计参考图、或核对已生成的图片产物是否与设计一致。'
  readonly securityLevel = 'low'
  override readonly display: ToolDisplay = { icon: 'Image', label: '查看图片' }
  override readonly showsImages = true
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: { path: { type: 'string', description: '图片文件路径（绝对路径，或相对工作空间的路径）' } },
    required: ['path'],
  }

  constructor(private readonly access: FolderAccess) {
    super()
  }

  override effects(args: MediaArgs, context: ToolContext): CallEffects {
    try {
      return { ...NO_EFFECTS, reads: [pathOf(args, context)] }
    } catch {
      return NO_EFFECTS // the tool will refuse the path
    }
  }

  async execute(args: MediaArgs, context: ToolContext = {}): Promise<ToolResultRecord> {
    const path = pathOf(args, context)
    const read = <Value>(work: () => Promise<Value>) =>
      this.access({ path, use: 'read', asked: context.askedFolders }, work).catch((error: unknown) => {
        throw new Error(`读取图片失败: ${messageOf(error)}`, { cause: error })
      })
    const file = await read(() => stat(path).catch(ignoreAbsent))
    if (!file) throw new Error(`图片不存在: ${path}`)
    if (!file.isFile()) throw new Error(`不是文件: ${path}`)
    if (file.size === 0) throw new Error(`图片是空文件: ${path}`)
    if (file.size > MAX_IMAGE_BYTES) throw new Error(`图片超过 6 MB，请先缩小它再查看: ${path}`)
    const image = imageTypeOf(await read(() => readFile(path)))
    if (!image) throw new Error(`不支持的图片格式（仅支持 png/jpg/jpeg/webp/gif）: ${path}`)
    return {
      success: true,
      path,
      mediaType: image.mimeType,
      sizeBytes: file.size,
      note: `图片已加入视觉上下文，下一轮你会"看到"它，请直接基于画面内容作答。${imageMarker(path)}`,
    }
  }
}

function pathOf({ path, filePath }: MediaArgs, context: ToolContext): string {
  const named = (path ?? filePath ?? '').trim()
  if (!named) throw new Error('缺少 path 参数（要读取的图片路径）')
  return resolveToolPath(named, context, 'read')
}
