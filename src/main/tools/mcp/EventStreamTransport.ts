import { SSEClientTransport } from '@modelcontextprotocol/sdk/client/sse.js'
import { requestProblem } from '../../base/text/networkProblem'
import type { HttpConfig } from './serverConfig'

/**
 * A server that sends everything over one stream and names a second address for requests. A new stream is a new
 * session, so the connection counts as ended after the first error.
 */
export class EventStreamTransport extends SSEClientTransport {
  /** Why no more answers come, once they don't. */
  ending: string | undefined

  constructor(name: string, { url, headers }: HttpConfig) {
    super(new URL(url), { requestInit: { headers } })
    this.onerror = (error) => {
      this.ending ??= `MCP SSE Server "${name}" 连接失败: ${requestProblem(error)}`
      void this.close()
    }
  }

  override async close(): Promise<void> {
    this.ending ??= 'MCP 客户端已断开'
    await super.close()
  }
}
