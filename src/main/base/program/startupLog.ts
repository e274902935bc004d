import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { userDataFolder } from './appFolders'
import { maskSecrets } from './maskSecrets'

const longestText = 20_000
const largestFile = 5_000_000

export function startupLogFile(): string {
  return join(userDataFolder(), 'logs', 'startup-errors.log')
}

/**
 * Appends a text, or an error with its stack, to the log. Writes synchronously, so that the line is kept if the
 * program crashes. Never throws.
 */
export function writeStartupLog(tag: string, what: unknown): void {
  const file = startupLogFile()
  try {
    mkdirSync(dirname(file), { recursive: true })
    startNewFileWhenLarge(file)
    const text = what instanceof Error ? (what.stack ?? what.message) : String(what)
    appendFileSync(file, logLine(tag, text, new Date()))
  } catch {
    // There is no other place to report the error.
  }
}

export function logLine(tag: string, text: string, time: Date): string {
  const oneLine = (value: string) =>
    value.replaceAll('\\', '\\\\').replaceAll('\n', '\\n').replaceAll('\r', '\\r')
  const message = oneLine(maskSecrets(text)).slice(0, longestText)
  return `[${time.toISOString()}] [${oneLine(tag).slice(0, 100)}] ${message}\n`
}

function startNewFileWhenLarge(file: string): void {
  const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0
  if (size > largestFile) renameSync(file, `${file}.old`)
}
