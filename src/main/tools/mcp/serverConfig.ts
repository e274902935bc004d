import { readFileSync } from 'node:fs'
import { z } from 'zod'
import { isRecord, type JsonRecord } from '../../../shared/record'
import { messageOf } from '../../../shared/result'
import { isMissing, isFile } from '../../base/files/fileEntry'
import { expandHomePath } from '../../base/files/paths'
import { parseTolerantJson } from '../../base/text/tolerantJson'
import { textOf } from '../../workspace/files/textFormat'

const text = z.coerce.string()

const processConfig = z.object({
  command: z.string().min(1),
  args: z.array(text).default([]),
  /** Added to the environment of the program. */
  env: z.record(z.string(), text).default({}),
  cwd: z.string().optional(),
})
const httpConfig = z.object({
  url: z.url({
    protocol: /^https?$/,
    error: ({ input }) => (input ? '要以 http:// 或 https:// 开头' : 'HTTP 模式需要设置 url'),
  }),
  headers: z.record(z.string(), text).default({}),
})
export type ProcessConfig = z.output<typeof processConfig>
export type HttpConfig = z.output<typeof httpConfig>

/** Reads the configured servers by name. Throws if the file is invalid. */
export function readServerConfigs(path: string): [name: string, config: unknown][] {
  let text = ''
  try {
    text = textOf(readFileSync(path))
    const file = text.trim() && parseTolerantJson(text)
    const { mcpServers, servers } = isRecord(file) ? file : ({} as JsonRecord)
    const configs = mcpServers || servers
    if (!configs && isRecord(file) && Object.keys(file).length > 0)
      throw new Error('服务器要写在 "mcpServers": { … } 里')
    return Object.entries(configs || {})
  } catch (error) {
    if (isMissing(error)) return []
    const reason = messageOf(error).replace(/位置 (\d+)/, (_, at) => `第 ${lineAt(text, Number(at))} 行`)
    throw new Error(`无法读取 ${path}：${reason}`, { cause: error })
  }
}

const lineAt = (text: string, at: number) => text.slice(0, at).split('\n').length

/** Whether the user has disabled a server in the file. */
export function isDisabled(config: unknown): boolean {
  return isRecord(config) && (config.disabled === true || config.enabled === false)
}

/** Whether a server uses the event-stream transport of the first protocol version. */
export function usesEventStream(config: unknown): boolean {
  return isRecord(config) && (config.type === 'sse' || config.transport === 'sse')
}

/** Validates a server's configuration. A URL without a command means an HTTP server. */
export function checkServerConfig(config: unknown): ProcessConfig | HttpConfig {
  const { transport, url, command } = isRecord(config) ? config : ({} as JsonRecord)
  const { data, error } =
    transport === 'http' || (url && !command) ? httpConfig.safeParse(config) : processConfig.safeParse(config)
  if (data) return data
  throw new Error(error.issues.map(({ path, message }) => [...path, message].join(' ')).join('；'))
}

/**
 * Returns the program and its arguments. Other applications pass the command to a shell, so users write "npx -y
 * server" as the command, and "~" or "$HOME" in paths. That is supported here without a shell.
 */
export function commandWords({ command, args }: Pick<ProcessConfig, 'command' | 'args'>): string[] {
  const isLine = /\s/.test(command) && !isFile(expandHomePath(command))
  const words = isLine
    ? Array.from(command.matchAll(/"([^"]*)"|'([^']*)'|\S+/g), ([word, a, b]) => a ?? b ?? word)
    : [command]
  return [...words, ...args].map(expandHomePath)
}
