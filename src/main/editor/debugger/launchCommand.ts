import { resolve } from 'node:path'
import type { LaunchConfig } from '../../../shared/hostApi/debug'
import { listOf } from '../../../shared/record'

export const usualPort = 9229

export interface LaunchCommand {
  program: string
  args: string[]
}

/** Returns the command for a configuration; undefined if it contains none that can be started. */
export function buildLaunchCommand(config: LaunchConfig, folder: string): LaunchCommand | undefined {
  const { type, inspect, inspectPort = usualPort } = config
  const args = listOf(config.args).map(String)
  const file = config.program && resolve(folder, config.program)
  const flags = inspect ? [`--inspect-brk=${inspectPort}`] : []
  switch (type) {
    case 'node':
      return file ? { program: 'node', args: [...flags, file, ...args] } : undefined
    case 'python':
      return file ? { program: 'python3', args: [file, ...args] } : undefined
    case 'shell':
      return wordsOf(config.command)
    case 'custom':
      return wordsOf(config.command || config.program, args)
    default:
      return undefined
  }
}

/** Splits a command line at spaces. Quotation marks have no special meaning. */
function wordsOf(line = '', more: string[] = []): LaunchCommand | undefined {
  const [program, ...args] = line.split(' ')
  return program ? { program, args: [...args, ...more] } : undefined
}
