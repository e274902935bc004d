import { expect, it } from 'vitest'
import { treeByStartTimes } from './processTree'

it('counts only what a process itself has started, not what belonged to an earlier one with its id', () => {
  const table = [
    { pid: 20, parent: 8, start: 10 }, // the desktop, started at login by an earlier process 8
    { pid: 24, parent: 20, start: 11 },
    { pid: 28, parent: 8, start: 105 },
    { pid: 32, parent: 28, start: 120 },
    { pid: 36, parent: 8, start: 140 }, // started by a later process 8
    { pid: 8, parent: 20, start: 130 },
  ]
  expect([...treeByStartTimes(8, table, { start: 100, end: 110 })]).toEqual([28, 32])
  expect([...treeByStartTimes(8, table)]).toEqual([8, 36])
  expect([...treeByStartTimes(28, table, { start: 105 })]).toEqual([28, 32])
})
