import type { ShellCommand } from '../reading/ShellCommand'

/** The words behind `git` and its own options. */
export function gitCall({ args }: Pick<ShellCommand, 'args'>): string {
  const line = args.map(({ text }) => text).join(' ')
  return line.replace(/^(?:-c \S+ |--?[a-zA-Z][\w-]*(?:=\S*)? )+/, '')
}

/** Whether a git call throws away or turns back changes of files. */
export function discardsWork(call: string): boolean {
  return /^(?:reset\s(?:.*\s)?--(?:hard|merge)\b|(?:clean|rm|checkout|switch)\s(?:.*\s)?(?:-\w*f\w*|--force|--discard-changes)(?:\s|$)|restore\b|revert\b|checkout\s(?:.*\s)?(?:--(?:\s|$)|\.\s*$)|stash\s+(?:drop|clear)\b)/i.test(
    call,
  )
}
