import { readFile, stat } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { entryAt } from '../../../base/files/fileEntry'
import { publicNetwork, sendRequest, type Network } from '../../web/sendRequest'
import { imageSize, type ImageType } from './imageSize'

/** A picture of any kind that browsers show. */
export interface Picture {
  /** Such as "image/svg+xml". */
  type: string
  bytes: Buffer
}

/** Draws a picture as PNG, with more pixels than it is wide. */
export type DrawPicture = (picture: Picture) => Promise<{ png: Buffer; width?: number }>

interface PictureAccess {
  /** Returns where a picture lies on this machine; throws when it may not be read. */
  resolvePath?: (path: string) => string
  drawPicture?: DrawPicture
  network?: Network
  signal?: AbortSignal
}

/** Pictures are larger than this only by mistake, and Word gets slow with them. */
const largestPicture = 20 * 1024 * 1024
const longestMs = 20_000

/** Reads a picture from its address, its path or its data, as a data URI in a form that Word shows. Throws why it can't. */
export async function readPicture(source: string, access: PictureAccess): Promise<string> {
  const bytes = await bytesOf(source.trim(), access)
  if (bytes.length > largestPicture) throw new Error('图片超过 20 MB')
  for (const [type, name] of Object.entries(shownByWord))
    if (imageSize(bytes, type as ImageType)) return `data:image/${name};base64,${bytes.toString('base64')}`
  const type = drawnType(bytes)
  if (!type) throw new Error('不是图片')
  if (!access.drawPicture) throw new Error('没有浏览器，无法转换这种图片')
  const { png, width } = await access.drawPicture({ type, bytes })
  return `data:image/png;${width ? `width=${width};` : ''}base64,${png.toString('base64')}`
}

const shownByWord: Record<ImageType, string> = { png: 'png', jpg: 'jpeg', gif: 'gif', bmp: 'bmp' }

/** Told by the bytes: names and servers are often wrong. */
function drawnType(bytes: Buffer): string | undefined {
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
  const path = entryAt(written) ? written : resolvePath(decoded(given)) // as in a web page
  const { size } = await stat(path).catch(() => {
    throw new Error('文件不存在')
  })
  if (size > largestPicture) throw new Error('图片超过 20 MB')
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
  const late = AbortSignal.timeout(longestMs)
  const ended = signal ? AbortSignal.any([signal, late]) : late
  const request = { url, method: 'GET', headers: new Headers(), body: undefined, follow: true, signal: ended }
  try {
    const { response } = await sendRequest(request, network)
    if (!response.ok) throw new Error(`服务器回答 ${response.status}`)
    const parts: Uint8Array[] = []
    let size = 0
    for await (const part of response.body ?? []) {
      parts.push(part)
      size += part.length
      if (size > largestPicture) throw new Error('图片超过 20 MB')
    }
    return Buffer.concat(parts)
  } catch (error) {
    signal?.throwIfAborted()
    throw new Error(late.aborted ? '下载超时' : `下载失败（${(error as Error).message}）`, { cause: error })
  }
}
