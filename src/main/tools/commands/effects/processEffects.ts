/*
 * Turns a call of `kill`, `pkill`, `fuser` and similar programs into the processes that it ends,
 * each named by id, name, command line or port. Calls that only list or test processes give an
 * empty list.
 */
import { readOptions } from '../reading/words/readOptions'
import type { ShellCommand } from '../reading/words/ShellCommand'
import type { ProcessEffect } from './Effect'

/** Returns the processes that a call ends, except for jobs of its own shell. */
export function processEffects({ name, args }: ShellCommand): ProcessEffect[] {
  const words = args.map(({ text }) => text)
  const { operands } = readOptions(args, { valued: '-s -u -U -t -P -g -G --signal' })
  // A call without names still gives one unknown effect, so that it doesn't look as if it ended
  // nothing.
  const ended = (by: ProcessEffect['by'], texts: readonly string[]): ProcessEffect[] =>
    texts.length > 0
      ? texts.map((text) => ({ kind: 'process', by, text }))
      : [{ kind: 'process', by: 'unknown', text: '' }]
  const named = operands.map(({ text }) => text)
  switch (name) {
    case 'kill': {
      if (words.some((text) => /^-(?:0|l|L)$/.test(text))) return []
      // The first word is left out because it may be the signal. `kill -9 -123` gives the group
      // `-123`, which is passed on as `123`.
      const groups = words.slice(1).filter((text) => /^-\d+$/.test(text))
      return [...named, ...groups.map((text) => text.slice(1))].flatMap(endedByKill)
    }
    case 'pkill':
      // `-f` compares the pattern with the whole command line instead of the name.
      return ended(words.some((text) => /^-\w*f$|^--full$/.test(text)) ? 'line' : 'name', named.slice(-1))
    case 'killall':
    case 'xkill':
    case 'fkill':
      return words.includes('-l') ? [] : ended('name', named)
    case 'taskkill':
    case 'stop-process':
      return ended('unknown', [])
    case 'kill-port':
      return ended('port', named)
    case 'fuser':
      // Without `-k`, `fuser` only lists. `3000/tcp` becomes `3000`.
      return words.some((text) => /^-\w*k/.test(text))
        ? ended(
            'port',
            named.map((text) => text.replace(/\/\w+$/, '')),
          )
        : []
    default:
      return []
  }
}

/**
 * Parses an argument of `kill`. `knownOutput` returns marks for process ids: `%1` is a job of this shell, `%port:3000`
 * the process on that port.
 */
function endedByKill(text: string): ProcessEffect[] {
  const [, by, wanted = ''] = /^%(port|name|line):(.*)$/.exec(text) ?? []
  // The text in a mark is encoded: `%name:my%20app` gives `my app`. Marks must be read before the
  // next line drops what starts with `%`.
  if (by) return [{ kind: 'process', by: by as ProcessEffect['by'], text: decodeURIComponent(wanted) }]
  if (text.startsWith('%')) return []
  return [{ kind: 'process', by: /^\d+$/.test(text) ? 'id' : 'unknown', text }]
}
