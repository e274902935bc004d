import type { WorkflowDefinition, WorkflowEdge } from '../../shared/hostApi/workflow'

const mostGroupsListed = 1001

export interface WorkflowSchedule {
  /** Every node after all that lead to it. */
  executionOrder: string[]
  /** The sources of the edges into each node. */
  dependencies: Map<string, string[]>
  outgoing: Map<string, WorkflowEdge[]>
  /** Names the nodes that lie on or behind a circle. */
  error?: string
}

/** What is wrong with a workflow's shape. Circles show in its schedule. */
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
    // grows meanwhile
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

/** Nodes that can run at the same time, once all groups before theirs are done. */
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

/** For looking at: the first ones of a very long workflow, none where it has a circle. */
export function getParallelGroups(plan: WorkflowSchedule): string[][] {
  return plan.error === undefined ? groupsOf(plan).slice(0, mostGroupsListed) : []
}

function append<Item>(lists: Map<string, Item[]>, id: string, item: Item): void {
  const list = lists.get(id)
  if (list) list.push(item)
  else lists.set(id, [item])
}
