import type { ReactNode } from 'react'
import type { ConnectionProblem } from '../../../shared/hostApi/models'
import { FormRow } from '../controls/Fields'

type Field = NonNullable<ConnectionProblem['field']>

interface EntryProps {
  field: Field
  label: string
  /** What is wrong with the field's value. */
  problem: string | undefined
  children: ReactNode
}

/** A field of the form with an error message below it. */
export function Entry({ field, label, problem, children }: EntryProps) {
  return (
    <FormRow isStacked id={idOf(field)} label={label}>
      {children}
      {problem && (
        <small className="ai-problem" role="alert">
          {problem}
        </small>
      )}
    </FormRow>
  )
}

const idOf = (field: Field) => `ai-${field}`

export function focusEntry(field: Field): void {
  document.getElementById(idOf(field))?.focus()
}
