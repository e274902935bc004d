const ownKey = /^QUORVEL_\w*_KEY$/i
const usersKey = /^OPENAI_API_KEY$/i

/**
 * Returns the environment for a child process. It never contains the program's own keys. The user's key for models is
 * only passed to commands that the user or the agent runs, not to helper programs.
 */
export function environmentFor(child: 'command' | 'helper'): NodeJS.ProcessEnv {
  const isKept = (name: string) => !ownKey.test(name) && (child === 'command' || !usersKey.test(name))
  return Object.fromEntries(Object.entries(process.env).filter(([name]) => isKept(name)))
}
