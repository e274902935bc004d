import { stringify } from 'yaml'
import { AGENT_FILE_KEYS } from '../../shared/agentFiles/agentFile'
import type { AgentDefinition, AgentFields } from '../../shared/hostApi/agentManager'
import { serviceById } from '../../shared/models/services'
import type { JsonRecord } from '../../shared/record'
import { TOOL_ALIASES_IN_AGENTS } from '../tools/registry/toolNames'

export function serializeVesk(fields: JsonRecord, body = ''): string {
  const isSet = (value: unknown) => value !== undefined && value !== null && value !== ''
  const set = AGENT_FILE_KEYS.filter((key) => isSet(fields[key])).map((key) => [key, fields[key]])
  const settings = stringify(Object.fromEntries(set), {
    lineWidth: 120,
    aliasDuplicateObjects: false,
    singleQuote: true,
  })
  const text = body.replace(/^\r?\n/, '')
  return `---\n${settings.trimEnd()}\n---\n${text && `\n${text}`}\n`
}

export function agentToVesk({ config, ...agent }: AgentDefinition): string {
  const { systemPrompt, enabledTools, ...limits } = config
  const body = systemPrompt.replace(/\r?\n$/, '') // `serializeVesk` adds the final newline itself
  return serializeVesk({ ...agent, ...limits, tools: enabledTools }, body)
}

/**
 * Converts an agent file to the fields of an agent. Invalid values are kept, because `AgentManager` replaces them.
 */
export function veskToAgent(fields: JsonRecord, body: string): AgentFields {
  const { name, description, icon, color, provider, model, tags } = fields
  const { temperature, maxIterations, autoApproveTools, tools } = fields
  const config = { systemPrompt: body, temperature, maxIterations, autoApproveTools }
  return {
    name,
    description,
    model,
    tags,
    icon: icon || '🤖',
    color: color || '#8b5cf6',
    provider: serviceById(String(provider))?.id ?? provider,
    config: { ...config, enabledTools: resolveToolNames([tools || []].flat()) },
  } as AgentFields
}

/**
 * Converts tool names to those used by the program. A single name is treated as a list, because an agent with an
 * empty list may use all tools.
 */
const resolveToolNames = (names: unknown[]) => [
  ...new Set(names.map((name) => TOOL_ALIASES_IN_AGENTS[String(name)] ?? name)),
]
