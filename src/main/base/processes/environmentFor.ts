const ownKey = /^QUORVEL_\w*_KEY$/i
const usersKey = /^OPENAI_API_KEY$/i

/**
 * The program's environment as a child process gets it. The program's own keys go to none, and the user's key for models
 * only to commands: what the user or the agent runs, not what the program starts by itself.
 */
export function environmentFor(child: 'command' | 'helper'): NodeJS.ProcessEnv {
  const isKept = (name: string) => !ownKey.test(name) && (child === 'command' || !usersKey.test(name))
  return Object.fromEntries(Object.entries(process.env).filter(([name]) => isKept(name)))
}
