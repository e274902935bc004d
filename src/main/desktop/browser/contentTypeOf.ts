import { extname } from 'node:path'

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.htm': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.pdf': 'application/pdf',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
}

/** Files that are shown as plain text. Otherwise, a browser would download them or treat them as another type. */
const texts = `txt md markdown log csv tsv xml yaml yml ts tsx jsx vue java go rs c h cpp hpp cs swift kt sql toml ini py sh`
for (const ending of texts.split(' ')) types[`.${ending}`] = 'text/plain; charset=utf-8'

/** Returns the content type of a file. A browser downloads files of unknown types. */
export const contentTypeOf = (path: string): string =>
  types[extname(path).toLowerCase()] ?? 'application/octet-stream'
