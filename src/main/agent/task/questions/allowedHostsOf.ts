import type { TaskRequestContext } from '../../../../shared/agent/taskRequest'

/** The allowed hosts of each conversation. A server can outlive the task that has started it. */
const known = new Map<string, string[]>()

/**
 * Returns the hosts that the user has allowed in a conversation. All its tasks share the list. The page stores it, so its
 * version replaces the one from earlier tasks.
 */
export function allowedHostsOf({ conversationId, allowedHosts = [] }: TaskRequestContext): string[] {
  const hosts = known.get(conversationId ?? '') ?? []
  hosts.splice(0, hosts.length, ...allowedHosts)
  if (conversationId) known.set(conversationId, hosts)
  return hosts
}
