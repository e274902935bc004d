import type { WorkflowDefinition, WorkflowNode } from '../../shared/hostApi/workflow'

interface Details {
  /** The ids of all nodes, needed if some have no edges. */
  nodes?: string
  /** The configuration of nodes by id. Others return an empty text. */
  configs?: Record<string, Partial<WorkflowNode>>
}

/** Creates a workflow from the node "s" to "e". Its edges are written as "s-a a-e", or "c-a:true" for a branch. */
export function workflow(drawn: string, { nodes, configs = {} }: Details = {}): WorkflowDefinition {
  const edges = drawn.split(' ').flatMap((edge) => {
    const [, source = '', target = '', label] = /^(.+?)-(.+?)(?::(.+))?$/.exec(edge) ?? []
    return source ? [{ id: edge, source, target, label }] : []
  })
  const ids = nodes?.split(' ') ?? [...new Set(edges.flatMap(({ source, target }) => [source, target]))]
  return {
    id: 'w',
    name: 'W',
    entryNodeId: 's',
    edges,
    nodes: ids.map((id) => ({
      id,
      type: id === 's' ? 'start' : id === 'e' ? 'end' : 'transform',
      label: id.toUpperCase(),
      config: { expression: '' },
      ...(Object.hasOwn(configs, id) ? configs[id] : undefined),
    })),
  }
}
