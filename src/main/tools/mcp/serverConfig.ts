import { readFileSync } from 'node:fs'
import { z } from 'zod'
import { isRecord, type JsonRecord } from '../../../shared/record'
import { messageOf } from '../../../shared/result'
import { isAbsent, isFile } from '../../base/files/fileEntry'
import { expandHomePath } from '../../base/files/paths'

const text = z.coerce.string()

const processConfig = z.object({
  command: z.string().min(1),
  args: z.array(text).default([]),
  /** Laid over the program's own environment. */
  env: z.record(z.string(), text).default({}),
  cwd: z.string().optional(),
})
const httpConfig = z.object({
  url: z.url({ protocol: /^https?$/, error: 'HTTP 模式需要设置 url' }),
  headers: z.record(z.string(), text).default({}),
})
export type ProcessConfig = z.output<typeof processConfig>
export type HttpConfig = z.output<typeof httpConfig>

/** The servers by name, as their user has written them. Throws where the file is no JSON. */
export function readServerConfigs(path: string): [name: string, config: unknown][] {
  try {
    const file: unknown = JSON.parse(readFileSync(path, 'utf8').replace(/^\uFEFF/, ''))
    const { mcpServers, servers } = isRecord(file) ? file : ({} as JsonRecord)
    return Object.entries(mcpServers || servers || {})
  } catch (error) {
    if (isAbsent(error)) return []
    throw new Error(`无法读取 ${path}：${messageOf(error)}`, { cause: error })
  }
}

/** Where a server is reached. An address without a command says that, too. */
export function checkServerConfig(config: unknown): ProcessConfig | HttpConfig {
  const { transport, url, command } = isRecord(config) ? config : ({} as JsonRecord)
  const { data, error } =
    transport === 'http' || (url && !command) ? httpConfig.safeParse(config) : processConfig.safeParse(config)
  if (data) return data
  throw new Error(error.issues.map(({ path, message }) => [...path, message].join(' ')).join('；'))
}

/**
 * The program with its arguments. Other programs hand both to a shell, so people write "npx -y server" as the
 * command, and "~" or "$HOME" in paths: that is read here, without one.
 */
export function commandWords({ command, args }: Pick<ProcessConfig, 'command' | 'args'>): string[] {
  const isLine = /\s/.test(command) && !isFile(expandHomePath(command))
  const words = isLine
    ? Array.from(command.matchAll(/"([^"]*)"|'([^']*)'|\S+/g), ([word, a, b]) => a ?? b ?? word)
    : [command]
  return [...words, ...args].map(expandHomePath)
}
