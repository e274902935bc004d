import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'

/** One scripted answer of the model. */
export interface Turn {
  text?: string
  reasoning?: string
  /** Arguments given as a string are sent unchanged, even if they are invalid JSON. */
  calls?: { name: string; args: Record<string, unknown> | string }[]
  /** The answer ends at the length limit. */
  isCutOff?: true
  /** Responds with this status and the `error` text instead of an answer. */
  status?: number
  error?: string
  /** Stops after this content and leaves the connection open. */
  stall?: true
  /** Closes the connection in the middle of the answer. */
  breakOff?: true
  /** The delay before the first piece, in milliseconds. */
  wait?: number
  /** The number of characters in each piece of the stream. */
  pieceLength?: number
  /** Without a value, all pieces are sent at once. */
  piecesPerSecond?: number
}

export interface RequestMessage {
  role: string
  content: unknown
  tool_calls?: unknown[]
  tool_call_id?: string
}

export interface ModelRequest {
  path: string
  headers: Record<string, string | string[] | undefined>
  body: {
    model: string
    messages: RequestMessage[]
    tools?: { function: { name: string } }[]
    stream?: boolean
    /** The texts of an embedding request. */
    input?: string[]
  }
}

type Script = Turn[] | ((asked: ModelRequest, index: number) => Turn)

/** A local OpenAI-compatible service that plays scripted answers and records its requests. */
export class ModelService {
  readonly asked: ModelRequest[] = []
  /** Until a script is set, it answers with a greeting, such as to a connection test. */
  private turns: Script = [{ text: '你好' }]
  private played = 0
  private nextCall = 1
  private readonly server = createServer((request, response) => {
    this.answer(request, response).catch(() => response.destroy())
  })

  private constructor(private readonly model: string) {}

  static async start(model = 'scripted'): Promise<ModelService> {
    const service = new ModelService(model)
    await new Promise<void>((ready) => service.server.listen(0, '127.0.0.1', ready))
    return service
  }

  get baseUrl(): string {
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}/v1`
  }

  /** Environment variables that make the program find this service. */
  get environment() {
    return { OPENAI_BASE_URL: this.baseUrl, OPENAI_API_KEY: 'sk-environment' }
  }

  /** Sets the next answers. The last one is repeated. */
  play(turns: Script): void {
    this.turns = turns
    this.played = 0
    this.asked.length = 0
  }

  async stop(): Promise<void> {
    this.server.closeAllConnections()
    await new Promise((closed) => this.server.close(closed))
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.method === 'GET') {
      response.writeHead(200, { 'content-type': 'application/json' })
      return void response.end(JSON.stringify({ data: [{ id: this.model }] }))
    }
    const body = (await json(request)) as ModelRequest['body']
    const asked: ModelRequest = { path: request.url ?? '', headers: request.headers, body }
    this.asked.push(asked)
    const index = this.played++
    const turn =
      typeof this.turns === 'function'
        ? this.turns(asked, index)
        : this.turns[Math.min(index, this.turns.length - 1)]
    if (!turn) throw new Error('The scripted model has no turn to play.')
    if (turn.wait) await wait(turn.wait)
    if (turn.status) {
      response.writeHead(turn.status, { 'content-type': 'application/json' })
      return void response.end(
        JSON.stringify({ error: { message: turn.error ?? `scripted ${turn.status}` } }),
      )
    }
    if (asked.body.input) return embed(response, asked.body.input)
    if (asked.body.stream) await this.stream(response, turn, asked.body.model)
    else this.answerWhole(response, turn, asked.body.model)
  }

  private answerWhole(response: ServerResponse, turn: Turn, model: string): void {
    const message = {
      role: 'assistant',
      content: turn.text ?? '',
      reasoning_content: turn.reasoning,
      tool_calls: turn.calls && this.toolCalls(turn.calls),
    }
    response.writeHead(200, { 'content-type': 'application/json' })
    response.end(
      JSON.stringify({
        model,
        choices: [{ index: 0, message, finish_reason: finishReason(turn) }],
        usage: this.usage(turn),
      }),
    )
  }

  private async stream(response: ServerResponse, turn: Turn, model: string): Promise<void> {
    const send = (delta: object, finish_reason: string | null = null, usage?: object) =>
      response.write(
        `data: ${JSON.stringify({ model, choices: [{ index: 0, delta, finish_reason }], usage })}\n\n`,
      )
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    const length = turn.pieceLength ?? 8
    const inTime = pace(turn.piecesPerSecond)
    for (const reasoning_content of pieces(turn.reasoning, length)) {
      await inTime()
      send({ reasoning_content })
    }
    for (const content of pieces(turn.text, length)) {
      await inTime()
      send({ content })
    }
    if (turn.stall) return
    if (turn.breakOff) return void response.destroy()
    for (const [index, call] of this.toolCalls(turn.calls ?? []).entries())
      send({ tool_calls: [{ index, ...call }] })
    send({}, finishReason(turn), this.usage(turn))
    response.end('data: [DONE]\n\n')
  }

  private toolCalls(calls: NonNullable<Turn['calls']>) {
    return calls.map(({ name, args }) => ({
      id: `call_${this.nextCall++}`,
      type: 'function',
      function: { name, arguments: typeof args === 'string' ? args : JSON.stringify(args) },
    }))
  }

  private usage(turn: Turn) {
    const completion_tokens = Math.ceil(((turn.text?.length ?? 0) + (turn.reasoning?.length ?? 0)) / 2) + 10
    return { prompt_tokens: 100, completion_tokens, total_tokens: 100 + completion_tokens }
  }
}

/** Returns embeddings that are similar for texts with the same characters. */
function embed(response: ServerResponse, texts: string[]): void {
  const data = texts.map((text, index) => {
    const embedding = new Array<number>(256).fill(0)
    for (let at = 0; at < text.length; at++) embedding[text.charCodeAt(at) % 256]!++
    return { index, embedding }
  })
  response.writeHead(200, { 'content-type': 'application/json' })
  response.end(JSON.stringify({ data: data.toReversed() }))
}

function finishReason({ isCutOff, calls }: Turn): string {
  return isCutOff ? 'length' : calls ? 'tool_calls' : 'stop'
}

/** Returns a function that waits as long as a model would need to generate the pieces. */
function pace(perSecond = Infinity): () => Promise<void> | void {
  const start = performance.now()
  let sent = 0
  return () => {
    const aheadMs = (sent++ / perSecond) * 1000 - (performance.now() - start)
    return aheadMs > 5 ? wait(aheadMs) : undefined
  }
}

function* pieces(text = '', length: number): Generator<string> {
  for (let at = 0; at < text.length; at += length) yield text.slice(at, at + length)
}
