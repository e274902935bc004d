/*
 * Stores agents through a StoredList and turns each record into a complete definition with one zod
 * schema, both when reading and when writing. Changes run inside `stored.change`, and `onChanged`
 * is called only after that has succeeded, so listeners don't hear of a change that failed to
 * save.
 */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import type { AgentDefinition, AgentFields } from '../../shared/hostApi/agentManager'
import { isRecord } from '../../shared/record'
import { StoredList } from '../base/files/storedList'

/** The ids of the built-in agents of earlier versions. */
const LEGACY_AGENT_IDS = ['agent-cloud', 'agent-local', 'agent-test', 'agent-team']

const textOr = (usual: string) => z.string().min(1).catch(usual)
/**
 * Items are checked one by one, so `['a', 3]` becomes `['a']` instead of losing the whole list.
 */
const texts = z
  .array(z.unknown())
  .catch([])
  .transform((items) => items.filter((item) => typeof item === 'string'))
/**
 * A function, so that a missing time becomes the moment of parsing and not that of loading the
 * module.
 */
const time = z.string().catch(() => new Date().toISOString())

/**
 * In an object, only `id` and `name` can make parsing fail, as the other fields fall back to
 * defaults. Unknown keys are dropped.
 */
const definition = z.object({
  id: z.string().min(1),
  name: z.string().min(1),
  icon: textOr('Bot'),
  description: z.string().catch(''),
  model: textOr('deepseek-chat'),
  provider: textOr('deepseek'),
  tags: texts,
  color: textOr('#6366f1'),
  config: z.preprocess(
    (config) => (isRecord(config) ? config : {}),
    z.object({
      systemPrompt: z.string().catch(''),
      temperature: z.number().catch(0.7),
      maxIterations: z.number().catch(0),
      autoApproveTools: z.boolean().catch(false),
      enabledTools: texts,
    }),
  ),
  createdAt: time,
  updatedAt: time,
})

/** Manages the user's agents, which are stored in one file. */
export class AgentManager {
  private readonly stored: StoredList<AgentDefinition>

  /**
   * `onChanged` gets no agent when one was deleted.
   */
  constructor(
    file: string,
    private readonly onChanged: (id: string, agent?: AgentDefinition) => void = () => {},
  ) {
    this.stored = new StoredList(file, isDefinition)
  }

  async listAgents(): Promise<AgentDefinition[]> {
    // The schema accepts any string as a time. An unreadable one gives NaN, which `|| 0` treats as
    // equal.
    return (await this.all()).toSorted((a, b) => Date.parse(b.updatedAt) - Date.parse(a.updatedAt) || 0)
  }

  async getAgent(id: string): Promise<AgentDefinition | undefined> {
    return (await this.all()).find((agent) => agent.id === id)
  }

  async createAgent(fields: AgentFields): Promise<AgentDefinition> {
    const now = new Date().toISOString()
    const agent = completeAgent({ ...fields, id: randomUUID(), createdAt: now, updatedAt: now })
    await this.stored.change((agents) => [...agents, agent])
    this.onChanged(agent.id, agent)
    return agent
  }

  async updateAgent(id: string, fields: AgentFields): Promise<AgentDefinition | undefined> {
    let agent: AgentDefinition | undefined
    await this.stored.change((agents) => {
      // The last record with the id is the one that `all` shows, so it must also be the one that
      // changes.
      const at = agents.findLastIndex((each) => each.id === id)
      if (at < 0) return agents
      const old = definition.parse(agents[at])
      // Merged separately, because spreading `fields` alone would replace the whole config. A key
      // that is present but undefined still overrides the old value and then gets its default.
      const config = { ...old.config, ...fields.config }
      const times = { createdAt: old.createdAt, updatedAt: new Date().toISOString() }
      // The id and times come last, so `fields` can't override them.
      agent = completeAgent({ ...old, ...fields, config, id, ...times })
      return agents.with(at, agent)
    })
    if (agent) this.onChanged(id, agent)
    return agent
  }

  /** Returns whether the agent existed. */
  async deleteAgent(id: string): Promise<boolean> {
    if (!(await this.getAgent(id))) return false
    // Removes every record with this id, or an earlier copy would show up in its place.
    await this.stored.change((agents) => agents.filter((agent) => agent.id !== id))
    this.onChanged(id)
    return true
  }

  private async all(): Promise<AgentDefinition[]> {
    // `isDefinition` only tests a record and fills nothing in, so the defaults are added here.
    const agents = (await this.stored.all()).map((agent) => definition.parse(agent))
    // Users who copy an agent in the file may keep its id.
    return [...new Map(agents.map((agent) => [agent.id, agent])).values()]
  }
}

const isDefinition = (value: unknown): value is AgentDefinition => {
  const { success, data } = definition.safeParse(value)
  return success && !LEGACY_AGENT_IDS.includes(data.id)
}

/** Returns a complete agent. Missing and invalid fields get their defaults. Throws if there is no name. */
export function completeAgent(fields: unknown): AgentDefinition {
  const { success, data } = definition.safeParse(fields)
  if (!success) throw new Error('智能体需要一个名称')
  return data
}
