import { isLoopbackAddress } from '../../../shared/addresses'
import { cloudPaths } from '../../../shared/deployment'
import { serverConfig } from '../../../shared/serverConfig'
import { askCloud } from './cloudClient'

const keptForMs = 5 * 60_000

/** The name under which guides for further project structures are stored, as a JSON list. */
export const PROJECT_STRUCTURE_GUIDES = 'project-structure-guides'
const defaults = new Map([[PROJECT_STRUCTURE_GUIDES, '[]']])

const cache = new Map<string, { text: string; until: number }>()

/** A prompt text by its name: the cloud service's, else the built-in one. */
export async function getPrompt(name: string): Promise<string> {
  const cached = cachedPrompt(name)
  if (cached !== undefined) return cached
  const text = (await fetchPrompt(name)) ?? defaults.get(name)
  if (text === undefined) throw new Error(`Prompt "${name}" not found in server or defaults`)
  cache.set(name, { text, until: Date.now() + keptForMs })
  return text
}

/** What `getPrompt` fetched lately, else the built-in text. */
export function getPromptSync(name: string): string | undefined {
  return cachedPrompt(name) ?? defaults.get(name)
}

function cachedPrompt(name: string): string | undefined {
  const cached = cache.get(name)
  return cached && cached.until > Date.now() ? cached.text : undefined
}

/** Prompts steer the agent, so they are taken from this machine's own service alone. */
async function fetchPrompt(name: string): Promise<string | undefined> {
  if (!serverConfig.SERVER_URL || !isLoopbackAddress(serverConfig.SERVER_URL)) return undefined
  const reply = await askCloud(`${cloudPaths.prompts}/${encodeURIComponent(name)}`, { timeoutMs: 5_000 })
  const content = reply.kind === 'answer' && (reply.data as { content?: unknown } | null)?.content
  return typeof content === 'string' && content ? content : undefined
}
