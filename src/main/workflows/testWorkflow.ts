import type { WorkflowDefinition, WorkflowNode } from '../../shared/hostApi/workflow'

interface Details {
  /** All of them, where the edges don't tell. */
  nodes?: string
  /** What nodes do, by id; the others turn nothing into nothing. */
  does?: Record<string, Partial<WorkflowNode>>
}

/** A workflow from s to e, drawn as in "s-a a-e", or "c-a:true" for a branch. */
export function workflow(drawn: string, { nodes, does = {} }: Details = {}): WorkflowDefinition {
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
      ...(Object.hasOwn(does, id) ? does[id] : undefined),
    })),
  }
}
