import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js'
import type { ChildProcess } from 'node:child_process'
import { parseRecord } from '../../../shared/record'
import { isMissing } from '../../base/files/fileEntry'
import { expandHomePath } from '../../base/files/paths'
import { startProgram } from '../../base/processes/childProcess'
import { killProcessTree } from '../../base/processes/processTree'
import { commandWords, type ProcessConfig } from './serverConfig'

const maxErrorLength = 200
const MAX_LINE_LENGTH = 50_000_000

/**
 * Connects to a server that runs as a child process and exchanges one JSON message per line over its standard input
 * and output.
 */
export class ProcessTransport implements Transport {
  onclose?: () => void
  onmessage?: (message: JSONRPCMessage) => void
  /** The reason why the connection was closed. */
  closeReason: string | undefined
  private child: ChildProcess | undefined
  private errors = ''

  constructor(
    private readonly name: string,
    private readonly config: ProcessConfig,
  ) {}

  async start(): Promise<void> {
    const [program = '', ...args] = commandWords(this.config)
    const { env, cwd } = this.config
    const child = startProgram(program, args, { env, cwd: cwd && expandHomePath(cwd), isCommand: true })
    this.child = child
    child.stdin?.on('error', () => {}) // the process has exited, which the "close" event reports
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      this.errors = (this.errors + text).slice(0, maxErrorLength)
    })
    const onLine = (line: string) => {
      const message = parseRecord(line)
      // Some servers also write log lines to the standard output.
      if (message) this.onmessage?.({ ...message, jsonrpc: '2.0' } as JSONRPCMessage)
    }
    readLines(child, onLine, () => {
      this.closeReason ??= `MCP Server "${this.name}" 输出了过长的内容，已停止`
      void killProcessTree(child.pid)
    })
    child.once('exit', () => void killProcessTree(child.pid)) // also ends the processes that the server has started
    child.once('close', (code) => {
      this.closeReason ??= `MCP Server "${this.name}" 进程已退出 (code=${code}): ${this.errors.trim()}`
      this.onclose?.()
    })
    await new Promise<void>((resolve, reject) => {
      child.once('spawn', resolve)
      child.once('error', (error) => {
        const reason = isMissing(error)
          ? `找不到命令 ${[program, cwd].filter(Boolean).join(' 或文件夹 ')}`
          : error.message
        reject(new Error(`MCP Server "${this.name}" 启动失败: ${reason}`))
      })
    })
  }

  async send(message: JSONRPCMessage): Promise<void> {
    this.child?.stdin?.write(`${JSON.stringify(message)}\n`)
  }

  async close(): Promise<void> {
    this.closeReason ??= 'MCP 客户端已断开'
    await killProcessTree(this.child?.pid)
  }
}

/**
 * Calls `onLine` for each line of the output. If a line exceeds the maximum length, stops reading and calls
 * `onFlood`.
 */
function readLines({ stdout }: ChildProcess, onLine: (line: string) => void, onFlood: () => void): void {
  let begun: string[] = []
  let length = 0
  stdout?.setEncoding('utf8').on('data', (text: string) => {
    const [end = '', ...lines] = text.split('\n')
    begun.push(end)
    length += end.length
    for (const line of lines) {
      onLine(begun.join(''))
      begun = [line]
      length = line.length
    }
    if (length < MAX_LINE_LENGTH) return
    stdout.destroy()
    onFlood()
  })
}
