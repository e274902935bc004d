import type { Server } from 'node:http'
import { WebSocketServer, type WebSocket } from 'ws'
import type { ChatRequestMessage } from '../../../../shared/hostApi/chat'
import { type ChatSwitches, describeChatSwitches } from '../../../../shared/models/chatSwitches'
import { failure } from '../../../../shared/result'
import type { LocalAccount } from '../../accounts/localAccounts'
import { readFiles, withOwnFiles, type Message } from './attachments'
import type { Chunk, ConnectedModel } from './connectedModel'
import { accountOf, isAllowedCaller, type AccessControl } from '../server'

/** Large, because attached files are part of the message. */
const maxMessageBytes = 512 * 1024 * 1024

interface Question extends ChatSwitches {
  type?: string
  token?: string
  message?: string
  /** The previous messages of the conversation. */
  earlier?: ChatRequestMessage[]
  files?: unknown
}

/** Opens the WebSocket `/ws`. A page authenticates, sends one question and receives the answer in parts. */
export function openChatSocket(
  server: Server,
  services: { gate: AccessControl; model: ConnectedModel },
): WebSocketServer {
  const sockets = new WebSocketServer({ noServer: true, maxPayload: maxMessageBytes })
  server.on('upgrade', (request, socket, head) => {
    if (request.url !== '/ws' || !isAllowedCaller(request, services.gate)) return void socket.destroy()
    sockets.handleUpgrade(request, socket, head, (client) => handleConnection(client, services))
  })
  return sockets
}

function handleConnection(client: WebSocket, services: Parameters<typeof openChatSocket>[1]): void {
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
    const { delta, finish_reason } = choices[0] ?? {}
    const { content, reasoning_content } = delta ?? {}
    if (content || reasoning_content || finish_reason)
      send({ type: 'delta', choices: [{ delta: { content, reasoning_content }, finish_reason }] })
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
