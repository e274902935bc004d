import { stat } from 'node:fs/promises'
import { ignoreMissing } from '../../base/files/fileEntry'

/** Throws unless the path is a regular file: reading a pipe or a device could block forever. */
export async function requireFile(path: string): Promise<void> {
  const found = await stat(path).catch(ignoreMissing)
  if (!found) throw new Error(`链接指向的文件不存在：${path}`)
  if (found.isDirectory()) throw new Error(`${path} 是目录，不是文件`)
  if (!found.isFile()) throw new Error(`不是普通文件：${path}`)
}
