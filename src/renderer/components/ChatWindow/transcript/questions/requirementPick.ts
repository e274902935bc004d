import type { RequirementChoice } from '../../../../../shared/agent/decisionAnswer'
import type { PromptRequirementItem } from '../../../../../shared/agent/events'

/** The state of the requirement selection. Treat it as immutable: create a new object for each change. */
export interface RequirementPick {
  /** Ids in the order of selection. */
  selected: string[]
  replaced: Record<string, string>
  added: { id: string; text: string }[]
  /** The number of requirements that were ever added. It keeps ids unique. */
  addedCount: number
  isAuto: boolean
  /** The requirement that is being edited; `text` is undefined until the user changes it. */
  edit?: { id: string; text?: string }
  /** The text of a new requirement that is being written. */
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

/** Applies the edited text, unless it is empty or unchanged. */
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

/** Applies all unfinished edits, which is what the user expects when continuing. */
export const finished = (pick: RequirementPick): RequirementPick => withAdded(withEditSaved(pick))

/**
 * Converts the selection to an answer. Added requirements that aren't selected are left out, because the agent would
 * carry out all added ones.
 */
export function choiceOf(pick: RequirementPick, items: Items): RequirementChoice {
  const { selected, added, replaced: replace, isAuto } = pick
  const add = added.filter(({ id }) => selected.includes(id)).map(({ text }) => text)
  const isEdited = add.length > 0 || Object.keys(replace).length > 0
  return { select: !isEdited && isAllSelected(pick, items) ? 'all' : selected, add, replace, isAuto }
}

/** Describes what the user has changed in the list, for a reply in words; empty without a change. */
export function describePick({ selected, added, replaced }: RequirementPick, items: Items): string {
  const isSelected = ({ id }: { id: string }) => selected.includes(id)
  return [
    ...items.filter((item) => !isSelected(item)).map(({ label }) => `不做「${label}」`),
    ...items
      .filter((item) => isSelected(item) && replaced[item.id])
      .map(({ id, label }) => `「${label}」改为「${replaced[id]}」`),
    ...added.filter(isSelected).map(({ text }) => `加上「${text}」`),
  ].join('；')
}
