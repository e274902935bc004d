/*
 * Sends one HTTP request for the model and turns every outcome, including errors, into a plain
 * result object. Before a call, `effects` and `reachOf` tell from the arguments alone whether it
 * must run in order and which data it would send where. `execute` then prepares body and headers,
 * lets `sendRequest` follow redirects and refuse private addresses, and has `readText` read a
 * limited part of the answer.
 */
import { causeOf, messageOf } from '../../../shared/result'
import { BaseTool, NO_EFFECTS, NO_REACH } from '../registry/BaseTool'
import type { JsonSchema, Reach, ToolContext, ToolDisplay } from '../registry/types'
import { isPrivateNetwork, PrivateAddressError } from './publicNetwork'
import { readText } from './readText'
import { isPlainHeader, dataSentByGet, dataSentTo } from '../registry/sendings'
import { publicNetwork, sendRequest, type Network } from './sendRequest'

type HttpArgs = {
  url: string
  method?: string
  headers?: Record<string, unknown>
  body?: string
  timeout?: number
  followRedirects?: boolean
}

/**
 * The second form means that there is no usable response. A 404 has the first form, with `success`
 * false.
 */
type HttpResult =
  | {
      success: boolean
      status: number
      statusText: string
      headers: Record<string, string>
      body: string
      redirected: boolean
      truncated?: true
    }
  | { success: false; error: string; url: string }

/**
 * Counted in characters of the decoded text, not in bytes.
 */
const maxBodyLength = 50_000

export class HttpClientTool extends BaseTool {
  readonly name = 'http-client'
  readonly description = '访问网页或接口：发送一个 HTTP 请求，返回状态、响应头和正文。'
  readonly securityLevel = 'medium'
  override readonly display: ToolDisplay = { icon: 'Globe', label: '请求' }
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      url: { type: 'string' },
      method: {
        type: 'string',
        enum: ['GET', 'POST', 'PUT', 'DELETE', 'PATCH', 'HEAD'],
        description: '默认 GET',
      },
      headers: { type: 'object' },
      body: { type: 'string' },
      timeout: { type: 'number', description: '毫秒，默认 15000' },
      followRedirects: { type: 'boolean', description: '默认 true' },
    },
    required: ['url'],
  }

  constructor(private readonly network: Network = publicNetwork) {
    super()
  }

  override effects({ method = 'GET' }: Partial<HttpArgs>) {
    // Requests that change something run in order, because the next call may depend on them.
    return { ...NO_EFFECTS, usesNetwork: true, mustRunInOrder: !/^(?:GET|HEAD)$/.test(method) }
  }

  override reachOf(
    { url = '', method = 'GET', headers = {} }: Partial<HttpArgs>,
    { workspacePath }: ToolContext = {},
  ): Reach {
    if (isPrivateNetwork(url)) return NO_REACH // the call will be refused
    // Methods other than GET and HEAD are reported whatever the URL looks like.
    if (!/^(?:GET|HEAD)$/i.test(method)) return { reads: [], sends: dataSentTo(url, { isAlwaysAsked: true }) }
    // A single header that isn't plain is enough to report the request, even if its URL carries no
    // data.
    const isPlain = Object.keys(headers).every(isPlainHeader)
    return { reads: [], sends: isPlain ? dataSentByGet(url, workspacePath) : dataSentTo(url) }
  }

  async execute(args: HttpArgs, { signal }: ToolContext = {}): Promise<HttpResult> {
    const { url, method = 'GET', timeout, followRedirects } = args
    // A controller of its own lets the `catch` below tell a timeout from a stop by the caller.
    const late = new AbortController()
    // A timeout of 0 also means 15 seconds.
    const timer = setTimeout(() => late.abort(), timeout || 15_000)
    try {
      // `fetch` throws if a GET or HEAD request has a body, so a body given with them is dropped.
      const body = /^(?:POST|PUT|PATCH)$/.test(method) ? args.body : undefined
      const { response, redirected } = await sendRequest(
        {
          ...{ url, method, body, headers: headersFor(args.headers, body !== undefined) },
          follow: followRedirects !== false,
          signal: signal ? AbortSignal.any([signal, late.signal]) : late.signal,
        },
        this.network,
      )
      // The signal given to `fetch` also covers the body, so a timer left running would break off
      // a long download. From here on, `readText` applies its own limits.
      clearTimeout(timer) // the timeout only applies until the response headers arrive
      const { text, truncated } = await readText(response, maxBodyLength, signal)
      return {
        success: response.ok,
        status: response.status,
        statusText: response.statusText,
        headers: Object.fromEntries(response.headers),
        body: text,
        redirected,
        ...(truncated && { truncated }),
      }
    } catch (error) {
      return { success: false, error: late.signal.aborted ? '请求超时' : failureText(error), url }
    } finally {
      // Needed for requests that fail before the headers arrive; clearing the timer twice does no
      // harm.
      clearTimeout(timer)
    }
  }
}

function headersFor(wanted: Record<string, unknown> = {}, hasBody: boolean): Headers {
  const headers = new Headers()
  // `set` ignores case, so of two names that differ only in case the last one wins. It throws on
  // an invalid name, which `execute` reports as a failed request.
  for (const [name, value] of Object.entries(wanted)) headers.set(name, String(value))
  if (hasBody && !headers.has('content-type')) headers.set('content-type', 'application/json')
  return headers
}

function failureText(error: unknown): string {
  // `fetch` wraps connection errors in a TypeError, while `sendRequest` throws its own refusal
  // directly. Both have to lead to the same message.
  const cause = causeOf(error)
  return cause instanceof PrivateAddressError
    ? '安全策略拦截：不允许访问内网/本地地址。本机启动的服务请用 shell-exec 执行 curl 访问'
    : messageOf(cause)
}
