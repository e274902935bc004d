import type { AgentNodes } from '../../engine/run/nodes'

export const nodeReflect: AgentNodes['reflect'] = async () => ({ reflectionDone: true })
