import type { TeamRole } from './teamRoles'

interface TeamWork {
  /** The roles that work on the goal, in working order. */
  roles: readonly TeamRole[]
  /** The previous roles whose work an error has ended. */
  failed: readonly TeamRole[]
  /** Whether other roles have worked on the goal before the team was stopped. */
  isResumed: boolean
}

/** Tells the model which role of the team it takes now. */
export function rolePrompt(role: TeamRole, { roles, failed, isResumed }: TeamWork): string {
  const duty = `现在你是「${role.name}」${role.emoji}。${role.systemPrompt}`
  const isAlone = roles.length === 1 && !isResumed
  const sections = [
    isAlone ? duty : [orderOf(roles, role, isResumed), duty, share(role === roles.at(-1))].join('\n'),
    failed.length > 0 && `${failed.map(labelOf).join('、')} 因为出错中断了，这部分还没有做完。`,
    role.deliverablePrompt,
  ]
  return sections.filter(Boolean).join('\n\n')
}

const orderOf = (roles: readonly TeamRole[], role: TeamRole, isResumed: boolean): string => {
  const isRest = isResumed && role === roles[0]
  const names = roles.map((each) => (each === role ? `${labelOf(each)}（你）` : labelOf(each)))
  return `这个目标由一个团队在同一个工作区里依次完成${isRest ? '，还剩' : ''}：${names.join(' → ')}。`
}

const share = (isLast: boolean): string =>
  `${isLast ? '后面没有别的角色了：团队留下的缺口和缺陷，请直接补上、改好。收尾时说明的是整个目标，不只是你的部分：还有没做完的，就用 task_incomplete 写明。' : '只做你职责内的部分，其余的由后面的角色接着做。'}目标里没有需要你做的，说明原因就可以结束。`

export const labelOf = ({ emoji, name }: TeamRole): string => `${emoji} ${name}`.trim()
