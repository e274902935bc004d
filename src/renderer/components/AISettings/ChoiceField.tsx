import AutoComplete from 'antd/es/auto-complete'
import type { ReactNode } from 'react'
import { FormGroup } from './FormGroup'

/** A preset, or a text of the user's own; a typed text stays one even while it reads like a preset. */
export interface Choice {
  value: string
  isTyped?: boolean
}

interface ChoiceFieldProps {
  id: string
  label: string
  placeholder: string
  options: { label: string; value: string }[]
  choice: Choice
  onChange: (choice: Choice) => void
  children?: ReactNode
}

const MOST_CHIPS = 8

/** Chips for the usual values, and a field for every other one that also suggests what the chips leave out. */
export function ChoiceField({
  id,
  label,
  placeholder,
  options,
  choice,
  onChange,
  children,
}: ChoiceFieldProps) {
  const chips = options.slice(0, MOST_CHIPS)
  const chosen = choice.isTyped ? undefined : chips.find(({ value }) => value === choice.value)
  return (
    <FormGroup label={label} htmlFor={id}>
      <div className="ai-chips">
        {chips.map((chip) => (
          <button
            key={chip.value}
            type="button"
            aria-pressed={chip === chosen}
            onClick={() => onChange({ value: chip.value })}
          >
            {chip.label}
          </button>
        ))}
      </div>
      <AutoComplete
        id={id}
        placeholder={placeholder}
        options={options.slice(MOST_CHIPS)}
        showSearch={{ filterOption: (typed, option) => option?.value.includes(typed) ?? false }}
        value={chosen ? '' : choice.value}
        onChange={(text: string) => onChange({ value: text.trim(), isTyped: true })}
      />
      {children}
    </FormGroup>
  )
}
