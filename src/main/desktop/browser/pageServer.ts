import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { basename, join, sep } from 'node:path'
import type { Duplex } from 'node:stream'
import { serverConfig } from '../../../shared/serverConfig'
import type { WebSocket } from 'ws'
import { contentTypeOf } from './contentTypeOf'
import { OfferedFiles, pictureUses } from './offeredFiles'
import { listenOnRememberedPort } from '../../base/program/listenOnRememberedPort'

export const PAGE_HOST = 'quorvel.localhost'

/** The address of an empty page that displays a given document. Files with such a name are never served. */
const PREVIEW = '/.preview'

interface PageServerOptions {
  pageFolder: string
  bridgeScript: string
  /** Called for a new connection with its key. Returns false to reject it. `stream` carries what `socket` sends. */
  onConnect: (key: string, socket: WebSocket, stream: Duplex) => boolean
  isKnownKey: (key: string) => boolean
  /** Resolves once the page has its key. Its bridge script needs the key, so it is sent only then. */
  keyGiven: () => Promise<unknown>
  facts: () => Promise<unknown>
}

/**
 * Serves the page's files and the bridge socket on the loopback interface. For the browser, the origin is the same
 * for any port, so that the page keeps its storage over restarts.
 */
export class PageServer {
  private readonly server = createServer((request, response) => {
    this.answer(request, response).catch(() => response.destroy())
  })
  private readonly clients = new Set<WebSocket>()
  private readonly offered = new OfferedFiles()
  port = 0

  constructor(private readonly options: PageServerOptions) {
    this.server.on('upgrade', (request, socket, head) => {
      const key = request.headers['sec-websocket-protocol'] ?? ''
      const host = request.headers.host ?? ''
      const trusted =
        request.url === '/bridge' &&
        this.isOwnHost(host) &&
        request.headers.origin === `http://${host}` &&
        options.isKnownKey(key)
      if (!trusted) return void socket.destroy()
      void socketServer().then((sockets) =>
        sockets.handleUpgrade(request, socket, head, (client) => {
          this.clients.add(client)
          client.once('close', () => this.clients.delete(client))
          if (!options.onConnect(key, client, socket)) client.terminate()
        }),
      )
    })
  }

  /**
   * Starts the server. The port stays the same, because the user's own browser stores data for an origin with its
   * port.
   */
  async listen(portFile: string): Promise<number> {
    this.port = await listenOnRememberedPort(this.server, portFile)
    return this.port
  }

  offerFile(path: string): string {
    return this.offered.addressOf(path)
  }

  /**
   * Returns the address of an empty page that displays a document. For the document, it has the same origin as this
   * file.
   */
  offerPreview(path: string, workFolder?: string): string {
    return `${this.siteOf(path, workFolder)}${PREVIEW}?${encodeURIComponent(basename(path))}`
  }

  /** Returns the address of one of the user's web pages. It can only read other files if it is in `workFolder`. */
  offerSite(page: string, workFolder?: string): string {
    return `${this.siteOf(page, workFolder)}/${encodeURIComponent(basename(page))}`
  }

  private siteOf = (page: string, workFolder?: string) =>
    `http://${this.offered.hostOf(page, workFolder)}:${this.port}`

  close(): void {
    for (const client of this.clients) client.terminate()
    this.server.closeAllConnections()
    this.server.close()
  }

  /** Whether the host is that of the program's page. In the user's own browser, it includes the port. */
  private isOwnHost(host: string): boolean {
    return host === PAGE_HOST || host === `${PAGE_HOST}:${this.port}`
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const host = request.headers.host ?? ''
    const path = decodePath(new URL(request.url ?? '/', 'http://page').pathname)
    const use = String(request.headers['sec-fetch-dest'] ?? '')
    const part = await this.offered.siteFileAt(host, path ?? '/', use)
    if (part === undefined && !this.isOwnHost(host)) return void response.writeHead(403).end()
    if (request.method !== 'GET' && request.method !== 'HEAD') return void response.writeHead(405).end()
    if (path === undefined) return void response.writeHead(400).end()
    if (part !== undefined && path === PREVIEW)
      return this.sendFile(
        response,
        join(this.options.pageFolder, 'web-preview.html'),
        'no-cache',
        previewHeaders,
      )
    if (part === null) return void response.writeHead(404).end()
    if (part?.otherHost) {
      const location = `http://${part.otherHost}${request.url}`
      return void response.writeHead(307, { location, 'cache-control': 'no-store' }).end()
    }
    if (part) return this.sendFile(response, part.file, 'no-store', siteHeaders(part))
    if (path === '/facts') return this.answerFacts(request, response)
    if (path === '/bridge.js') {
      await this.options.keyGiven()
      return this.sendFile(response, this.options.bridgeScript, 'no-cache')
    }
    const offered = await this.offered.fileAt(path, use)
    if (offered) return this.sendFile(response, offered, 'no-store', offeredHeaders(offered, use))
    const name = path === '/' ? 'index.html' : path.slice(1)
    const file = join(this.options.pageFolder, name)
    if (!file.startsWith(this.options.pageFolder + sep)) return void response.writeHead(404).end()
    // The names of built files contain a hash of their content, so they can be cached forever.
    return this.sendFile(
      response,
      file,
      name.startsWith('assets/') ? 'max-age=31536000, immutable' : 'no-cache',
    )
  }

  /**
   * Sends the facts to a page that got its key from its address. The program's own windows receive them with their
   * key.
   */
  private async answerFacts(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const key = request.headers['x-bridge-key']
    if (typeof key !== 'string' || !this.options.isKnownKey(key)) return void response.writeHead(403).end()
    response.writeHead(200, {
      'content-type': 'application/json; charset=utf-8',
      'cache-control': 'no-store',
    })
    response.end(JSON.stringify(await this.options.facts()))
  }

  private async sendFile(
    response: ServerResponse,
    file: string,
    caching: string,
    headers: Record<string, string> = {},
  ): Promise<void> {
    const found = await stat(file).catch(() => undefined)
    if (!found?.isFile()) return void response.writeHead(404).end()
    const type = contentTypeOf(file)
    response.writeHead(200, {
      'content-type': type,
      'content-length': found.size,
      'cache-control': caching,
      'x-content-type-options': 'nosniff',
      ...(type.startsWith('text/html') ? { 'content-security-policy': this.contentPolicy() } : {}),
      ...headers,
    })
    createReadStream(file).pipe(response)
  }

  private contentPolicy(): string {
    const cloud = serverConfig.SERVER_URL && new URL(serverConfig.SERVER_URL).origin
    const loopback = ['localhost', '127.0.0.1'].flatMap((host) => [`http://${host}:*`, `ws://${host}:*`])
    const policy: Record<string, string[]> = {
      'default-src': ["'self'"],
      'script-src': ["'self'"],
      'style-src': ["'self'", "'unsafe-inline'"],
      'img-src': ['*', 'data:', 'blob:'],
      'font-src': ["'self'", 'data:'],
      'connect-src': ["'self'", `ws://${PAGE_HOST}:*`, cloud, cloud.replace(/^http/, 'ws'), ...loopback],
      'worker-src': ["'self'", 'blob:'],
      'frame-src': [
        "'self'",
        'blob:',
        'https:',
        'http://localhost:*',
        'http://*.localhost:*',
        'http://127.0.0.1:*',
      ],
      'object-src': ["'none'"],
      'base-uri': ["'none'"],
      'frame-ancestors': ["'none'"],
    }
    return Object.entries(policy)
      .map(([directive, sources]) => [directive, ...sources.filter(Boolean)].join(' '))
      .join('; ')
  }
}

/** Headers for the user's web pages. Each has its own host, so it can't access more than any site on the internet. */
const siteHeaders = ({ file, isForeign }: { file: string; isForeign: boolean }) => ({
  'content-security-policy': `frame-ancestors 'self'${isForeign && !isPdf(file) ? `; ${sandbox}` : ''}`,
})

/** Headers for the preview page: only the program's page can embed it and send documents to it. */
const previewHeaders = { 'content-security-policy': `frame-ancestors http://${PAGE_HOST}:*` }

/** Headers for opened files. Their scripts run in a sandbox, so they can't access the program's page. */
function offeredHeaders(file: string, use: string): Record<string, string> {
  return {
    ...(!pictureUses.has(use) && { 'access-control-allow-origin': '*' }),
    ...(!isPdf(file) && { 'content-security-policy': sandbox }),
  }
}

const sandbox = 'sandbox allow-scripts allow-forms allow-modals allow-popups'

/** Whether a file is a PDF. Browsers don't show a PDF in a sandbox, and it can't run scripts of the page. */
const isPdf = (file: string) => contentTypeOf(file) === 'application/pdf'

let sockets: Promise<import('ws').WebSocketServer> | undefined

/** Loads the WebSocket module while the browser starts, so that the first window doesn't wait for it. */
export function socketServer() {
  sockets ??= import('ws').then(
    ({ WebSocketServer }) =>
      new WebSocketServer({ noServer: true, clientTracking: false, maxPayload: 2 ** 29 }),
  )
  return sockets
}

function decodePath(path: string): string | undefined {
  try {
    const decoded = decodeURIComponent(path)
    return decoded.includes('\0') ? undefined : decoded
  } catch {
    return undefined
  }
}
