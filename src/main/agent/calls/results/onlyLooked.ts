import type { PreparedCall } from '../PreparedCall'

/** Whether a call is no deed: it changes, makes and runs nothing, unless the user has told just this to be run. */
export function onlyLooked(
  { tool, args, effects }: Pick<PreparedCall, 'tool' | 'args' | 'effects'>,
  goal: string,
): boolean {
  if (!tool?.onlyReads && !effects.isLook) return false
  return typeof args.command !== 'string' || !args.command.split(/&&|[;|]/).some((part) => names(goal, part))
}

/** As words of its own: "tools" names no `ls`. */
function names(goal: string, command: string): boolean {
  const text = command.trim()
  const at = text ? goal.indexOf(text) : -1
  return at >= 0 && !/[\w-]$/.test(goal.slice(0, at)) && !/^[\w-]/.test(goal.slice(at + text.length))
}
