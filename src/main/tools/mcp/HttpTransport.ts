import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js'
import { requestProblem } from '../../base/text/networkProblem'
import { withTimeout } from '../../base/processes/withTimeout'
import type { HttpConfig } from './serverConfig'

const farewellMs = 1000

/** A server behind an address. After a failed request the connection counts as ended. */
export class HttpTransport extends StreamableHTTPClientTransport {
  /** Why no more answers come, once they don't. */
  ending: string | undefined

  constructor(
    private readonly name: string,
    { url, headers }: HttpConfig,
  ) {
    super(new URL(url), { requestInit: { headers }, fetch: fetchTyped })
  }

  override async send(message: JSONRPCMessage): Promise<void> {
    try {
      await super.send(message)
    } catch (error) {
      this.ending ??= `MCP HTTP Server "${this.name}" 连接失败: ${requestProblem(error)}`
      await super.close()
    }
  }

  override async close(): Promise<void> {
    this.ending ??= 'MCP 客户端已断开'
    await withTimeout(this.terminateSession(), farewellMs).catch(() => {}) // the server may have gone
    await super.close()
  }
}

/** Plain servers answer with JSON without saying so, and the library wants to be told. */
async function fetchTyped(url: string | URL, init?: RequestInit): Promise<Response> {
  const response = await fetch(url, init)
  const { ok, body, status, statusText } = response
  if (!ok || !body || /json|event-stream/.test(response.headers.get('content-type') ?? '')) return response
  const headers = new Headers(response.headers)
  headers.set('content-type', 'application/json')
  return new Response(body, { status, statusText, headers })
}
