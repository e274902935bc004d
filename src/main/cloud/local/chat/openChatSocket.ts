import type { Server } from 'node:http'
import { WebSocketServer, type WebSocket } from 'ws'
import type { ChatRequestMessage } from '../../../../shared/hostApi/chat'
import { type ChatSwitches, describeChatSwitches } from '../../../../shared/models/chatSwitches'
import { failure } from '../../../../shared/result'
import type { LocalAccount } from '../../accounts/localAccounts'
import { readFiles, withOwnFiles, type Message } from './attachments'
import type { Chunk, ConnectedModel } from './connectedModel'
import { accountOf, mayAsk, type Gate } from '../server'

/** Attached files come inside the question. */
const largestMessage = 512 * 1024 * 1024

interface Question extends ChatSwitches {
  type?: string
  token?: string
  message?: string
  /** What was said before it. */
  earlier?: ChatRequestMessage[]
  files?: unknown
}

/** `/ws`: a page signs in, asks one question and gets the answer piece by piece. */
export function openChatSocket(
  server: Server,
  services: { gate: Gate; model: ConnectedModel },
): WebSocketServer {
  const sockets = new WebSocketServer({ noServer: true, maxPayload: largestMessage })
  server.on('upgrade', (request, socket, head) => {
    if (request.url !== '/ws' || !mayAsk(request, services.gate)) return void socket.destroy()
    sockets.handleUpgrade(request, socket, head, (client) => converse(client, services))
  })
  return sockets
}

function converse(client: WebSocket, services: Parameters<typeof openChatSocket>[1]): void {
  let account: LocalAccount | undefined
  const left = new AbortController()
  const send = (message: object) => client.send(JSON.stringify(message))
  client.on('error', () => client.terminate())
  client.on('close', () => left.abort())
  const receive = async (data: Buffer) => {
    try {
      const question = JSON.parse(data.toString()) as Question
      if (question.type === 'auth') {
        account = await accountOf(String(question.token ?? ''), services.gate)
        if (account) return send({ type: 'auth_ok' })
        send({ type: 'auth_error', error: '登录状态已失效，请重新登录' })
        client.close(4001)
      } else if (question.type === 'query' && account) {
        await answer(question, { ...services, send, signal: left.signal })
      }
    } catch (error) {
      if (!left.signal.aborted) send({ type: 'error', error: failure(error, '回答失败').error })
    }
  }
  client.on('message', (data: Buffer) => void receive(data))
}

async function answer(question: Question, { model, send, signal }: AnswerServices): Promise<void> {
  const { message = '', earlier = [], files } = question
  const asked: ChatRequestMessage = { role: 'user', content: String(message), files: readFiles(files) }
  const messages = [...wishes(question), ...(await withOwnFiles([...earlier, asked]))]
  const onChunk = ({ choices }: Chunk) => {
    const { content, reasoning_content } = choices[0]?.delta ?? {}
    if (content || reasoning_content)
      send({ type: 'delta', choices: [{ delta: { content, reasoning_content } }] })
  }
  await model.ask({ messages }, { signal, onChunk })
  send({ type: 'done', referenceMap: [], sequentialRefMap: [], correctedAnswer: '' })
}

interface AnswerServices {
  model: ConnectedModel
  send(message: object): void
  signal: AbortSignal
}

function wishes(question: Question): Message[] {
  const content = describeChatSwitches(question)
  return content ? [{ role: 'system', content }] : []
}
