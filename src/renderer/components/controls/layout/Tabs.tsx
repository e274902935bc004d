/*
 * Offers two ways to pick one value from a list: buttons with tab roles, or native radio buttons.
 * Neither keeps the selection itself. A click or change reports an id through `onChange`, and the
 * display follows once the caller passes a new `current`.
 */
import { useId, type ReactNode } from 'react'
import { Icon } from '../../../theme/Icon'
import type { IconName } from '../../../theme/icons'
import { moveFocus } from '../lists/moveFocus'
import './tabs.css'

interface Choice<Id extends string> {
  id: Id
  label: ReactNode
  /**
   * Drawn by `Tabs`, but not by `Segments`.
   */
  icon?: IconName
  hint?: string
}

interface ChoiceProps<Id extends string> {
  /** The accessible name. */
  label: string
  choices: readonly Choice<Id>[]
  /**
   * `NoInfer` leaves it to `choices` to determine `Id`, so `current` can't widen it.
   */
  current: NoInfer<Id>
  onChange(id: NoInfer<Id>): void
}

interface TabsProps<Id extends string> extends ChoiceProps<Id> {
  look?: keyof typeof looks
}

const looks = {
  segments: 'segments',
  /** One below the other, for settings pages. */
  column: 'tabs-column',
  /** With the current one underlined, for panels. */
  line: 'tabs-line',
}

/** A row of tabs that selects a panel. */
export function Tabs<Id extends string>({
  label,
  choices,
  current,
  onChange,
  look = 'segments',
}: TabsProps<Id>) {
  // The Tab key reaches the current tab only; `moveFocus` reaches the others, without selecting
  // them.
  return (
    <div className={looks[look]} role="tablist" aria-label={label} onKeyDown={moveFocus}>
      {choices.map(({ id, label, icon, hint }) => (
        <button
          key={id}
          type="button"
          role="tab"
          title={hint}
          aria-selected={id === current}
          tabIndex={id === current ? 0 : -1}
          onClick={() => onChange(id)}
        >
          {icon && <Icon name={icon} size={15} />}
          {label}
        </button>
      ))}
    </div>
  )
}

/** Selects one of a few values, which are all visible. */
export function Segments<Id extends string>({ label, choices, current, onChange }: ChoiceProps<Id>) {
  // The shared name makes the radios exclude each other, and a unique one keeps other groups out.
  const name = useId()
  return (
    <fieldset className="segments" aria-label={label}>
      {choices.map(({ id, label, hint }) => (
        <label key={id} title={hint}>
          <input type="radio" name={name} checked={id === current} onChange={() => onChange(id)} />
          {label}
        </label>
      ))}
    </fieldset>
  )
}
