import { useRef, useState, type KeyboardEvent } from 'react'
import { fileExtensionOf } from '../../../fileTypes/fileTypes'
import { isComposing } from '../../controls/isComposing'

interface NameFieldProps {
  initial?: string
  label: string
  /** Answers whether the name was taken; if not, the user can mend it. */
  onName(name: string): Promise<boolean>
  /** Nothing more is typed. `isLeft`: the user has gone elsewhere already. */
  onClose(isLeft: boolean): void
}

/** Enter or leaving the field takes the name, Escape drops it. */
export function NameField({ initial = '', label, onName, onClose }: NameFieldProps) {
  const field = useRef<HTMLInputElement>(null)
  const [name, setName] = useState(initial)
  const isSettled = useRef(false)
  const isLeft = () => document.activeElement !== field.current

  const settle = async (takes: boolean) => {
    if (isSettled.current) return // leaving it after Enter, or because it goes
    isSettled.current = true
    const wanted = name.trim()
    const isDone = !takes || !wanted || wanted === initial || (await onName(wanted))
    if (isDone || isLeft()) onClose(isLeft())
    else isSettled.current = false
  }
  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation() // the tree's keys rest meanwhile
    if (isComposing(event)) return
    if (event.key === 'Enter' || event.key === 'Escape') void settle(event.key === 'Enter')
  }
  return (
    <input
      ref={field}
      className="name-field"
      autoFocus
      aria-label={label}
      placeholder={label}
      value={name}
      spellCheck={false}
      onFocus={({ target }) => target.setSelectionRange(0, lengthWithoutExtension(initial))}
      onChange={({ target }) => setName(target.value)}
      onKeyDown={onKeyDown}
      onBlur={() => void settle(true)}
      onClick={(event) => event.stopPropagation()}
    />
  )
}

/** The ending mostly stays as it is. */
function lengthWithoutExtension(name: string): number {
  const extension = fileExtensionOf(name)
  return extension ? name.length - extension.length - 1 : name.length
}
