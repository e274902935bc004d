/*
 * Asks one question over a new WebSocket and resolves with the text of the whole answer. The
 * socket's events drive the exchange: opening it sends the token, "auth_ok" sends the query, and
 * "delta" messages add to the text while the caller's callbacks report progress. The answer is
 * settled once, by "done", an error or the closing of the connection, and whatever comes later is
 * ignored. An abort signal races against that result and closes the socket.
 */
import type { SearchReference, ThinkingBlock } from '../../../shared/conversation'
import type { ChatRequestMessage } from '../../../shared/hostApi/chat'
import { cutReason } from '../../../shared/models/cutReason'
import { isRecord, parseRecord, type JsonRecord } from '../../../shared/record'
import { isServiceInProgram } from '../models/aiConfig'
import { API_ENDPOINTS, ensureServerToken } from '../serverApi'
import type { HostedChatOptions } from './sendHostedChat'
import { orAborted } from './orAborted'

/** Sends a question to the cloud service's own chat over a new WebSocket. */
export async function askCloudService(
  messages: ChatRequestMessage[],
  options: HostedChatOptions,
): Promise<string> {
  // Without a user message the index is -1, so `question` is undefined and the next check throws.
  // For user, assistant, user it is 2, and messages 0 and 1 can go along as `earlier`.
  const at = messages.findLastIndex(({ role }) => role === 'user')
  const question = messages[at]
  if (!question) throw new Error('没有找到用户消息')
  const token = await ensureServerToken()
  // The signal may have been aborted while the token was fetched. Checking here keeps a socket
  // from being opened for nothing.
  options.signal?.throwIfAborted()
  const socket = new WebSocket(API_ENDPOINTS.ws)
  const { deepThink = false, search = false, signal } = options
  // Fields that are undefined vanish in JSON.stringify, so `files` and `earlier` are sent only
  // when they have a value.
  const query = {
    type: 'query',
    message: question.content,
    deepThink,
    search,
    files: question.files?.length ? question.files : undefined,
    // Other services store the conversation themselves.
    earlier: isServiceInProgram() ? messages.slice(0, at) : undefined,
  }
  // The listeners are added in the same turn in which the socket is created, so no event can be
  // missed.
  const chat = new HostedChatSocket(socket, { token, query, options })
  return orAborted(chat.whole, signal, () => closeSocket(socket, 3001, 'Aborted by client'))
}

interface Asked {
  token: string
  query: object
  options: HostedChatOptions
}

/** Reads messages from the socket until the answer is complete or has failed. */
class HostedChatSocket {
  private text = ''
  private reasoning = ''
  private isSettled = false
  /**
   * Set by the executor of `whole`, which runs synchronously while the fields are initialised.
   * Keep it declared above `whole`: where fields are defined natively, a later declaration would
   * reset it to undefined.
   */
  private settle!: { resolve(text: string): void; reject(error: Error): void }
  readonly whole = new Promise<string>((resolve, reject) => (this.settle = { resolve, reject }))

  constructor(
    private readonly socket: WebSocket,
    private readonly asked: Asked,
  ) {
    const { token } = asked
    socket.addEventListener('open', () => this.send({ type: 'auth', token }))
    socket.addEventListener('message', ({ data }) => this.read(parseRecord(String(data))))
    // A browser fires "close" after "error". This failure settles first, so the close code no
    // longer matters.
    socket.addEventListener('error', () => this.fail('WebSocket 连接失败'))
    socket.addEventListener('close', ({ code }) => this.close(code))
  }

  private read(message: JsonRecord | undefined): void {
    // Drops unreadable messages, and those after the end, so that no callback runs once the answer
    // is settled.
    if (!message || this.isSettled) return
    const { onReferences, onThinkingBlocks, onTitle } = this.asked.options
    const { type, error, text, blocks, seconds, results } = message
    const reason = typeof error === 'string' ? error : ''
    if (type === 'auth_ok') this.send(this.asked.query)
    else if (type === 'auth_error') this.fail(reason || 'WebSocket 认证失败')
    else if (type === 'error') this.fail(reason || 'Server 返回错误')
    else if (type === 'search_results') {
      const references = readReferences(results)
      // The empty string means that there is no corrected answer; only "done" can bring one.
      if (references.length > 0) onReferences?.(references, '')
    } else if (type === 'thinking_blocks' || type === 'browse_pages') {
      // Missing or unreadable seconds become 0.
      if (Array.isArray(blocks))
        onThinkingBlocks?.(blocks.filter(isRecord) as ThinkingBlock[], Number(seconds) || 0)
    } else if (type === 'title') {
      if (typeof text === 'string' && text) onTitle?.(text)
    } else if (type === 'delta') this.readDelta(message)
    else if (type === 'done') {
      const { sequentialRefMap, correctedAnswer } = message
      // Unlike for "search_results", this is called even with an empty list. It runs before
      // succeed(), so the caller has the sources before the promise resolves.
      onReferences?.(
        readReferences(sequentialRefMap),
        typeof correctedAnswer === 'string' ? correctedAnswer : '',
      )
      this.succeed()
    }
  }

  private readDelta({ choices }: JsonRecord): void {
    const { onDelta, onThinking, onThinkingBlocks, onCutShort } = this.asked.options
    const [choice] = Array.isArray(choices)
      ? (choices as { delta?: JsonRecord; finish_reason?: string }[])
      : []
    const reason = cutReason(choice?.finish_reason)
    // Reported before the content is checked, because a piece with a finish reason may have no
    // content.
    if (reason) onCutShort?.(reason)
    const { content, reasoning_content: reasoning, thinking_elapsed_secs: seconds } = choice?.delta ?? {}
    // Passes on all the reasoning so far, whereas onDelta below gets only the new piece.
    if (typeof reasoning === 'string' && reasoning) onThinking?.((this.reasoning += reasoning))
    if (typeof seconds === 'number') onThinkingBlocks?.([], seconds)
    if (typeof content !== 'string' || !content) return
    this.text += content
    onDelta?.(content)
  }

  private send(message: object): void {
    this.socket.send(JSON.stringify(message))
  }

  /** Called when the service closes the connection. */
  private close(code: number): void {
    // Checked first, so a rejected token is a failure even if some text has arrived. Otherwise
    // partial text counts as an answer: code 1006 after "一半" resolves with "一半", but before any
    // text it rejects. Code 1000 without text resolves with "".
    if (code === 4001) this.fail('WebSocket 认证失败：Token 无效')
    else if (code === 1000 || this.text) this.succeed()
    else this.fail(`WebSocket 连接关闭 (code: ${code})`)
  }

  private succeed(): void {
    if (this.isSettled) return
    // Must be set before the socket is closed, because the resulting "close" event leads back to
    // succeed() or fail().
    this.isSettled = true
    this.settle.resolve(this.text)
    closeSocket(this.socket, 1000, 'Query complete')
  }

  private fail(reason: string): void {
    if (this.isSettled) return
    this.isSettled = true
    // The error keeps the full reason; only the one sent with the close code is shortened.
    this.settle.reject(new Error(reason))
    closeSocket(this.socket, 4000, reason)
  }
}

const MAX_REASON_LENGTH = 123

/**
 * Closes a socket. The reason is shortened, because the
 * browser throws an error if it is longer than 123 bytes.
 */
function closeSocket(socket: WebSocket, code: number, reason: string): void {
  // encodeInto stops at the last whole character that fits and returns how many UTF-16 units it
  // has read, so slice never cuts a character in half. Of 160 Chinese characters with 3 bytes
  // each, 41 are kept: 41 × 3 = 123.
  const bytes = new Uint8Array(MAX_REASON_LENGTH)
  const { read } = new TextEncoder().encodeInto(reason, bytes)
  socket.close(code, reason.slice(0, read))
}

function readReferences(list: unknown): SearchReference[] {
  if (!Array.isArray(list)) return []
  // Positions are counted after filtering. A source without `cite_index` and `index` gets its
  // position, so the second one gets 1. The snippet is the first of four fields that isn't empty.
  return list.filter(isRecord).map((source, at) => {
    const { cite_index: cited, index = at, url, title, snippet, summary, description, content } = source
    return {
      index: typeof cited === 'number' ? cited : Number(index),
      url: String(url ?? ''),
      title: String(title ?? ''),
      snippet: String(snippet || summary || description || content || ''),
    }
  })
}
