import type { RequirementChoice } from '../../../../../shared/agent/decisionAnswer'
import type { PromptRequirementItem } from '../../../../../shared/agent/events'

/** How far the user has come in choosing requirements. Never change one in place: make a new record. */
export interface RequirementPick {
  /** In the order of ticking. */
  selected: string[]
  replaced: Record<string, string>
  added: { id: string; text: string }[]
  /** Of all that were ever added: no id is given twice. */
  addedCount: number
  isAuto: boolean
  /** What is being rewritten; without a text it still stands as it was. */
  edit?: { id: string; text?: string }
  /** A further requirement that is being written. */
  draft: string
}

type Items = PromptRequirementItem[]

export const beginPick = (items: Items): RequirementPick => ({
  selected: items.map(({ id }) => id),
  replaced: {},
  added: [],
  addedCount: 0,
  isAuto: false,
  draft: '',
})

export const isAllSelected = ({ selected }: RequirementPick, items: Items): boolean =>
  items.length > 0 && items.every(({ id }) => selected.includes(id))

export const withAllToggled = (pick: RequirementPick, items: Items): RequirementPick => ({
  ...pick,
  selected: isAllSelected(pick, items) ? [] : items.map(({ id }) => id),
})

export const withToggled = (pick: RequirementPick, id: string): RequirementPick => ({
  ...pick,
  selected: pick.selected.includes(id) ? pick.selected.filter((each) => each !== id) : [...pick.selected, id],
})

export function withAdded(pick: RequirementPick): RequirementPick {
  const text = pick.draft.trim()
  if (!text) return pick
  const addedCount = pick.addedCount + 1
  const id = `new-${addedCount}`
  const [selected, added] = [
    [...pick.selected, id],
    [...pick.added, { id, text }],
  ]
  return { ...pick, selected, added, addedCount, draft: '' }
}

export const withoutAdded = (pick: RequirementPick, id: string): RequirementPick => ({
  ...pick,
  selected: pick.selected.filter((each) => each !== id),
  added: pick.added.filter((each) => each.id !== id),
  edit: pick.edit?.id === id ? undefined : pick.edit,
})

/** An empty text changes nothing, nor does one that was only looked at. */
export function withEditSaved(pick: RequirementPick): RequirementPick {
  const { id = '', text = '' } = pick.edit ?? {}
  const saved = { ...pick, edit: undefined }
  if (!text.trim()) return saved
  if (pick.added.some((each) => each.id === id))
    return {
      ...saved,
      added: pick.added.map((each) => (each.id === id ? { id, text: text.trim() } : each)),
    }
  return { ...saved, replaced: { ...pick.replaced, [id]: text.trim() } }
}

export function withOriginal(pick: RequirementPick, id: string): RequirementPick {
  const { [id]: _replacement, ...replaced } = pick.replaced
  return { ...pick, replaced }
}

/** With all that is still being written: whoever goes on means that, too. */
export const finished = (pick: RequirementPick): RequirementPick => withAdded(withEditSaved(pick))

/** What was added and is not ticked is left out: it would be done all the same. */
export function choiceOf(pick: RequirementPick, items: Items): RequirementChoice {
  const { selected, added, replaced: replace, isAuto } = pick
  const add = added.filter(({ id }) => selected.includes(id)).map(({ text }) => text)
  const isEdited = add.length > 0 || Object.keys(replace).length > 0
  return { select: !isEdited && isAllSelected(pick, items) ? 'all' : selected, add, replace, isAuto }
}
