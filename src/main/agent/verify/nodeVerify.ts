import type { AgentNodes } from '../../engine/run/nodes'

/** Takes the model's word for its work. */
export const nodeVerify: AgentNodes['verify'] = async () => ({})
