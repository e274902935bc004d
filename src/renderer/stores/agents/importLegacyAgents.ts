/*
 * Copies agents from an old settings entry to the agent manager, then sets a flag that makes later
 * calls return early. The flag comes last, so a call that ends before it is repeated next time,
 * and agents already created are then skipped by name.
 */
import { CHOSEN_MODEL } from '../../../shared/models/modelMenu'
import { isRecord, parseList } from '../../../shared/record'
import { getSetting, hydrateSettings, setSetting } from '../../storage/settingsDb'

const IS_DONE = 'custom_agents_migrated_v1'

/** Moves agents from the settings, where earlier versions stored them, to the agent store. */
export async function importLegacyAgents(): Promise<void> {
  const isKnown = await hydrateSettings()
  if (!isKnown || getSetting(IS_DONE) === 'true') return
  const legacy = parseList(getSetting('custom_agents')).filter(isRecord)
  // The manager is asked only if there is something to import; an empty list leads straight to the
  // flag.
  const known = legacy.length > 0 ? await hostApi.agentManager.list() : undefined
  if (known && !known.success) return
  const names = known?.agents.map(({ name }) => name) ?? []
  const text = (value: unknown) => (typeof value === 'string' ? value : undefined)
  for (const { name, icon, description, systemPrompt } of legacy) {
    if (!name || names.includes(String(name))) continue
    const config = { systemPrompt: text(systemPrompt), autoApproveTools: true }
    const fields = { name: String(name), icon: text(icon), description: text(description), config }
    await hostApi.agentManager.create({ ...fields, provider: CHOSEN_MODEL, model: CHOSEN_MODEL })
  }
  setSetting(IS_DONE, 'true')
}
