import { isRecord, isTextRecord } from '../record'

/** Sent when the user leaves the decision to the agent. */
export const AI_DECIDES = '__AI_DECIDE__'
/** Sent when the user wants the goal to be split into different requirements. */
export const OTHER_REQUIREMENTS = '__REGEN_REQUIREMENTS__'

/** Which of the offered requirements the user wants, with the user's changes to them. */
export interface RequirementChoice {
  /** The ids of the selected requirements, or "all". */
  select: 'all' | string[]
  /** Further requirements that the user has added. */
  add: string[]
  /** New texts for requirements, by id. */
  replace: Record<string, string>
  /** Carry out the conversation's next plans without asking. */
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

/** Parses the text that the page sends as the answer to a question. */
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
