import { readFile, stat } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { entryAt } from '../../../base/files/fileEntry'
import { publicNetwork, sendRequest, type Network } from '../../web/sendRequest'
import { imageSize, type ImageType } from './imageSize'

/** A picture in any format that browsers support. */
export interface Picture {
  /** The MIME type, such as "image/svg+xml". */
  type: string
  bytes: Buffer
}

/** Converts a picture to PNG. `width` is the width at which it is shown, which can be smaller than the PNG's own. */
export type DrawPicture = (picture: Picture) => Promise<{ png: Buffer; width?: number }>

interface PictureAccess {
  /** Resolves a local path. Throws if the file may not be read. */
  resolvePath?: (path: string) => string
  drawPicture?: DrawPicture
  network?: Network
  signal?: AbortSignal
}

/** Larger pictures are usually included by mistake, and slow Word down. */
const maxPictureBytes = 20 * 1024 * 1024
const timeoutMs = 20_000

/**
 * Reads a picture from a URL, path or data URI, and returns it as a data URI in a format that Word supports. Throws
 * if that fails.
 */
export async function readPicture(source: string, access: PictureAccess): Promise<string> {
  const bytes = await bytesOf(source.trim(), access)
  if (bytes.length > maxPictureBytes) throw new Error('图片超过 20 MB')
  for (const [type, name] of Object.entries(supportedByWord))
    if (imageSize(bytes, type as ImageType)) return `data:image/${name};base64,${bytes.toString('base64')}`
  const type = convertibleType(bytes)
  if (!type) throw new Error('不是图片')
  if (!access.drawPicture) throw new Error('没有浏览器，无法转换这种图片')
  const { png, width } = await access.drawPicture({ type, bytes })
  return `data:image/png;${width ? `width=${width};` : ''}base64,${png.toString('base64')}`
}

const supportedByWord: Record<ImageType, string> = { png: 'png', jpg: 'jpeg', gif: 'gif', bmp: 'bmp' }

/** Detects the type by the content, because file names and servers are often wrong. */
function convertibleType(bytes: Buffer): string | undefined {
  const head = bytes.toString('latin1', 0, 12)
  if (/^RIFF.{4}WEBP/s.test(head)) return 'image/webp'
  if (/^.{4}ftypavi[fs]/s.test(head)) return 'image/avif'
  const start = bytes.toString('utf8', 0, 2000).replace(/^\uFEFF/, '')
  return /^\s*(?:<\?xml[^>]*>|<!--[^]*?-->|<!DOCTYPE[^>]*>|\s)*<svg[\s>]/i.test(start)
    ? 'image/svg+xml'
    : undefined
}

function bytesOf(source: string, access: PictureAccess): Promise<Buffer> | Buffer {
  if (/^data:/i.test(source)) return dataOf(source)
  if (/^https?:/i.test(source)) return download(source, access)
  if (!access.resolvePath) throw new Error('这里不能读取本机的图片')
  return readLocal(source, access.resolvePath)
}

function dataOf(source: string): Buffer {
  const [, isBase64, data = ''] = /^data:[^,]*?(;base64)?,([^]*)$/i.exec(source) ?? []
  return isBase64 ? Buffer.from(data, 'base64') : Buffer.from(decoded(data))
}

async function readLocal(source: string, resolvePath: (path: string) => string): Promise<Buffer> {
  const given = /^file:/i.test(source) ? fileURLToPath(source) : source
  const written = resolvePath(given)
  const path = entryAt(written) ? written : resolvePath(decoded(given)) // the path may be URL-encoded, as in a web page
  const { size } = await stat(path).catch(() => {
    throw new Error('文件不存在')
  })
  if (size > maxPictureBytes) throw new Error('图片超过 20 MB')
  return readFile(path)
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

async function download(url: string, { network = publicNetwork, signal }: PictureAccess): Promise<Buffer> {
  const timeout = AbortSignal.timeout(timeoutMs)
  const ended = signal ? AbortSignal.any([signal, timeout]) : timeout
  const request = { url, method: 'GET', headers: new Headers(), body: undefined, follow: true, signal: ended }
  try {
    const { response } = await sendRequest(request, network)
    if (!response.ok) throw new Error(`服务器回答 ${response.status}`)
    const parts: Uint8Array[] = []
    let size = 0
    for await (const part of response.body ?? []) {
      parts.push(part)
      size += part.length
      if (size > maxPictureBytes) throw new Error('图片超过 20 MB')
    }
    return Buffer.concat(parts)
  } catch (error) {
    signal?.throwIfAborted()
    throw new Error(timeout.aborted ? '下载超时' : `下载失败（${(error as Error).message}）`, {
      cause: error,
    })
  }
}
