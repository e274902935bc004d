/*
 * Checks the order, groups and errors that the scheduling functions derive from small graphs drawn
 * as text. `workflow` turns each drawing into a definition in which "s" is the start and "e" the
 * end. In the first table, spaces separate the ids and bars separate the groups.
 */
import { expect, it, test } from 'vitest'
import { getParallelGroups, schedule, validate } from './schedule'
import { workflow } from './testWorkflow'

/**
 * In the row "to nowhere" no ids follow this text: x isn't a node but enters the order, so 3 ids
 * against 2 nodes make an error, although no node is left over.
 */
const circle = '检测到循环依赖，无法调度的节点: '

test.each([
  { name: 'a line', edges: 's-e', order: 's e', groups: 's|e' },
  { name: 'a diamond', edges: 's-a s-b a-e b-e', order: 's a b e', groups: 's|a b|e' },
  { name: 'edges decide between equals', edges: 's-y s-x x-e y-e', order: 's y x e', groups: 's|y x|e' },
  { name: 'a short way beside a long one', edges: 's-a a-b b-e s-e', order: 's a b e', groups: 's|a|b|e' },
  { name: 'two edges between the same nodes', edges: 's-e s-e', order: 's e', groups: 's|e' },
  { name: 'a circle', edges: 's-a a-b b-a', order: 's', error: `${circle}a, b` },
  { name: 'behind a circle', edges: 's-a a-a a-e', order: 's', error: `${circle}a, e` },
  { name: 'to nowhere', nodes: 's e', edges: 's-e e-x', order: 's e x', error: circle },
  { name: 'from nowhere', nodes: 's a e', edges: 's-a x-e', order: 's a', error: `${circle}e` },
  { name: 'from nowhere to nowhere', nodes: 's e', edges: 'x-e s-y', order: 's y', error: `${circle}e` },
])('orders the nodes: $name', ({ nodes, edges, order, groups = '', error }) => {
  const plan = schedule(workflow(edges, { nodes }))
  // In rows without an error, `error` must match as undefined, so an unexpected message fails them
  // too.
  expect(plan).toMatchObject({ executionOrder: order.split(' '), error })
  // A plan with an error has no groups, which gives the empty default of `groups`.
  const found = getParallelGroups(plan)
  expect(found.map((group) => group.join(' ')).join('|')).toBe(groups)
})

test.each([
  { name: 'sound', edges: 's-a a-e', problems: [] },
  { name: 'a circle is for the schedule to find', edges: 's-a a-a a-e', problems: [] },
  {
    name: 'a start alone',
    nodes: 's',
    problems: ['节点 s (S) 是孤立的，没有任何连接', '工作流缺少 end 类型节点'],
  },
  {
    name: 'all at once, in order',
    nodes: 'a b',
    edges: 'x-a a-y x-y',
    problems: [
      '入口节点 s 不存在',
      '工作流缺少 start 类型节点',
      '边 x-a 的源节点 x 不存在',
      '边 a-y 的目标节点 y 不存在',
      '边 x-y 的源节点 x 不存在',
      '边 x-y 的目标节点 y 不存在',
      '节点 b (B) 是孤立的，没有任何连接',
      '工作流缺少 end 类型节点',
    ],
  },
])('reports structural errors: $name', ({ nodes, edges = '', problems }) => {
  expect(validate(workflow(edges, { nodes }))).toEqual(problems)
})

it('has one start', () => {
  const { nodes, ...rest } = workflow('s-a s-b a-e b-e')
  // s, a and b become starts, yet three starts give a single message.
  const starts = nodes.map((node) => (node.id === 'e' ? node : { ...node, type: 'start' }))
  expect(validate({ ...rest, nodes: starts })).toEqual(['工作流只能有一个 start 节点'])
})
