import type { JsonSchema, ToolContext } from '../registry/types'
import { deleteFile } from './changeFile'
import { FILE_PATH, FileTool } from './FileTool'

export class FileDeleteTool extends FileTool<object> {
  readonly name = 'file-delete'
  readonly description = '删除一个文件（可撤销）。不能删除目录；对链接只删除链接本身。'
  readonly securityLevel = 'high'
  protected readonly use = 'delete'
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: { path: FILE_PATH },
    required: ['path'],
    examples: [{ path: 'src/old.ts' }],
  }

  protected run(path: string, _args: object, context: ToolContext) {
    return deleteFile(path, context)
  }
}
