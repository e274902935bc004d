/*
 * Judges a call whose question went unanswered by the present state: deletions by whether the
 * paths still exist, other calls by whether a later one succeeded.
 */
import { existsSync } from 'node:fs'
import { relative } from 'node:path'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import type { Problem } from './openProblems'

const maxNameLength = 80

/** Finds calls that didn't run because nobody answered the question about them in time. */
export function unansweredCalls(records: readonly ToolExecutionRecord[], workspacePath: string): Problem[] {
  return records.flatMap(({ name, args, unanswered, isLook }, at): Problem[] => {
    if (!unanswered || isLook) return []
    const { deletes } = unanswered
    const left = deletes.filter((path) => existsSync(path))
    // Calls without a command compare `undefined` with `undefined`, so a later success of the same
    // tool is enough.
    const isDoneLater = records
      .slice(at + 1)
      .some((later) => later.success && later.name === name && later.args.command === args.command)
    if (deletes.length > 0 ? left.length === 0 : isDoneLater) return []
    const what = typeof args.command === 'string' ? args.command.slice(0, maxNameLength) : name
    // If one of two files is gone, only the other is named.
    const names = left.map((path) => relative(workspacePath, path)).join('、')
    return [
      {
        kind: 'doubt',
        fact: names ? `${names} 没有删除：没有人回答能否删除` : `「${what}」没有执行：没有人回答能否执行`,
        cause: '向用户提出的问题过了时限，所以这个操作没有执行',
      },
    ]
  })
}
