import { isRecord, isTextRecord } from '../record'

/** The user leaves a question to the agent. */
export const AI_DECIDES = '__AI_DECIDE__'
/** The user wants the goal cut up in another way. */
export const OTHER_REQUIREMENTS = '__REGEN_REQUIREMENTS__'

/** Which of the offered requirements are to be done, and how. */
export interface RequirementChoice {
  /** Ids of the ticked ones, or all as they stand. */
  select: 'all' | string[]
  /** What the user wants besides. */
  add: string[]
  /** New texts by id. */
  replace: Record<string, string>
  /** The next plans of the conversation need no answer. */
  isAuto: boolean
}

export type DecisionAnswer =
  | { kind: 'text'; text: string }
  | { kind: 'aiDecides' }
  | { kind: 'otherRequirements' }
  | ({ kind: 'requirements' } & RequirementChoice)

export function encodeRequirements({ select, add, replace, isAuto }: RequirementChoice): string {
  const start = isAuto ? '__AUTO_' : '__'
  if (add.length > 0 || Object.keys(replace).length > 0)
    return `${start}REQ_EDIT__:${encodeURIComponent(JSON.stringify({ select, add, replace }))}`
  return select === 'all' ? `${start}ALL__` : `${start}SELECT__:${select.join(',')}`
}

/** What an answer means, before any question sees its text. */
export function decodeDecision(text: string): DecisionAnswer {
  if (text === AI_DECIDES) return { kind: 'aiDecides' }
  if (text === OTHER_REQUIREMENTS) return { kind: 'otherRequirements' }
  const [, auto, form, payload = ''] = /^__(AUTO_)?(ALL|SELECT|REQ_EDIT)__:?([^]*)$/.exec(text) ?? []
  const choice = form && choiceFrom(form, payload)
  return choice ? { kind: 'requirements', ...choice, isAuto: auto !== undefined } : { kind: 'text', text }
}

function choiceFrom(form: string, payload: string): Omit<RequirementChoice, 'isAuto'> | undefined {
  if (form === 'ALL') return { select: 'all', add: [], replace: {} }
  if (form === 'SELECT') return { select: payload.split(',').filter(Boolean), add: [], replace: {} }
  try {
    const edit: unknown = JSON.parse(decodeURIComponent(payload))
    if (!isRecord(edit)) return undefined
    const { select, add, replace } = edit
    return {
      select: select === 'all' ? select : textsOf(select),
      add: textsOf(add),
      replace: isTextRecord(replace) ? replace : {},
    }
  } catch {
    return undefined
  }
}

const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((each) => typeof each === 'string') : []
