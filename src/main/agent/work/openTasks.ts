import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { TASK_INCOMPLETE_TOOL } from '../../tools/registry/toolNames'
import { type IncompleteTask, parseTaskIncompleteArgs } from '../answers/evalSignal'
import { actionsOf } from './evidence'

/** What a model has left open when it gave up. */
interface OpenTasks {
  tasks: IncompleteTask[]
  /** It was sent back with them before. */
  isRepeated: boolean
  /** All that is missing is the user's to give. */
  needsUser: boolean
}

/** Nothing unless the task's last call gave it up. */
export function openTasksOf(records: readonly ToolExecutionRecord[]): OpenTasks | undefined {
  const last = records.at(-1)
  if (last?.name !== TASK_INCOMPLETE_TOOL) return undefined
  const tasks = parseTaskIncompleteArgs(last.args)
  const before = records.findLastIndex((record) => record !== last && record.name === TASK_INCOMPLETE_TOOL)
  const isRepeated =
    before >= 0 &&
    (actionsOf(records.slice(before)).length === 0 ||
      namesOf(parseTaskIncompleteArgs(records[before]?.args)) === namesOf(tasks))
  return { tasks, isRepeated, needsUser: tasks.length > 0 && tasks.every(needsUser) }
}

const namesOf = (tasks: IncompleteTask[]) =>
  tasks
    .map(({ step, task }) => String(step ?? task))
    .toSorted()
    .join('\n')

const secret =
  '(?:密码|密钥|口令|账[号户]|帐[号户]|凭[证据]|验证码|授权码|api[ _-]?key|token|password|credentials?)'
const missingSecret = new RegExp(
  `(?:需要|缺少?|没有|不知道|未提供|等待|无|\\b(?:needs?|no|missing|without)\\b)[^，。；,;]{0,12}${secret}(?!加密|校验|验证|字段|输入|框|页|功能|强度|登录)|${secret}(?:未提供|缺失|没有提供)`,
  'i',
)
const usersPart =
  /(?:需要?|等待?|请|由|只能)(?:你|您|用户)(?:来|先|自己|手动|本人|亲自)*(?:提供|决定|确认|选择|授权|登录|告诉|告知|给出|指定|补充|批准)|\b(?:user|you) (?:must|needs? to|ha(?:s|ve) to) (?:provide|decide|confirm|choose|log in|approve)\b/i

function needsUser({ task, why = task }: IncompleteTask): boolean {
  return missingSecret.test(why) || usersPart.test(why)
}
