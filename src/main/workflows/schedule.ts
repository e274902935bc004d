import type { WorkflowDefinition, WorkflowEdge } from '../../shared/hostApi/workflow'

const maxListedGroups = 1001

export interface WorkflowSchedule {
  /** The ids of all nodes, each after the nodes that lead to it. */
  executionOrder: string[]
  /** The ids of the source nodes of each node. */
  dependencies: Map<string, string[]>
  outgoing: Map<string, WorkflowEdge[]>
  /** The error message if the workflow contains a cycle, with the affected nodes. */
  error?: string
}

/** Returns the errors in a workflow's structure. Cycles are reported by `schedule`. */
export function validate({ nodes, edges, entryNodeId }: WorkflowDefinition): string[] {
  const ids = new Set(nodes.map(({ id }) => id))
  const connected = new Set(edges.flatMap(({ source, target }) => [source, target]))
  const starts = nodes.filter(({ type }) => type === 'start').length
  return [
    ...(ids.has(entryNodeId) ? [] : [`入口节点 ${entryNodeId} 不存在`]),
    ...(starts === 0 ? ['工作流缺少 start 类型节点'] : []),
    ...(starts > 1 ? ['工作流只能有一个 start 节点'] : []),
    ...edges.flatMap(({ id, source, target }) => [
      ...(ids.has(source) ? [] : [`边 ${id} 的源节点 ${source} 不存在`]),
      ...(ids.has(target) ? [] : [`边 ${id} 的目标节点 ${target} 不存在`]),
    ]),
    ...nodes
      .filter(({ id }) => !connected.has(id))
      .map(({ id, label }) => `节点 ${id} (${label}) 是孤立的，没有任何连接`),
    ...(nodes.some(({ type }) => type === 'end') ? [] : ['工作流缺少 end 类型节点']),
  ]
}

export function schedule({ nodes, edges }: WorkflowDefinition): WorkflowSchedule {
  const dependencies = new Map(nodes.map(({ id }) => [id, [] as string[]]))
  const outgoing = new Map(nodes.map(({ id }) => [id, [] as WorkflowEdge[]]))
  for (const edge of edges) {
    append(outgoing, edge.source, edge)
    append(dependencies, edge.target, edge.source)
  }

  const missing = new Map([...dependencies].map(([id, sources]) => [id, sources.length]))
  const executionOrder = [...missing.keys()].filter((id) => missing.get(id) === 0)
  for (const id of executionOrder)
    // the array grows during the loop
    for (const { target } of outgoing.get(id) ?? []) {
      const left = missing.get(target)! - 1
      missing.set(target, left)
      if (left === 0) executionOrder.push(target)
    }

  const unordered = nodes.filter(({ id }) => missing.get(id)! > 0).map(({ id }) => id)
  const isWhole = unordered.length === 0 && executionOrder.length === nodes.length
  const error = isWhole ? undefined : `检测到循环依赖，无法调度的节点: ${unordered.join(', ')}`
  return { executionOrder, dependencies, outgoing, error }
}

/** Groups the nodes that can run in parallel after the previous groups have finished. */
export function groupsOf({ executionOrder, dependencies }: WorkflowSchedule): string[][] {
  const groups: string[][] = []
  const places = new Map<string, number>()
  for (const id of executionOrder) {
    const place = dependencies.get(id)!.reduce((after, source) => Math.max(after, places.get(source)! + 1), 0)
    places.set(id, place)
    ;(groups[place] ??= []).push(id)
  }
  return groups
}

/**
 * Returns the groups to show on the page: only the first ones of a very long workflow, and none if it contains a
 * cycle.
 */
export function getParallelGroups(plan: WorkflowSchedule): string[][] {
  return plan.error === undefined ? groupsOf(plan).slice(0, maxListedGroups) : []
}

function append<Item>(lists: Map<string, Item[]>, id: string, item: Item): void {
  const list = lists.get(id)
  if (list) list.push(item)
  else lists.set(id, [item])
}
