import { useRef, useState, type KeyboardEvent } from 'react'
import { fileExtensionOf } from '../../../fileTypes/fileTypes'
import { isComposing } from '../../controls/isComposing'

interface NameFieldProps {
  initial?: string
  label: string
  /** Returns whether the name was accepted; if not, the field stays open. */
  onName(name: string): Promise<boolean>
  /** Called when editing ends. `isLeft`: the focus has already moved elsewhere. */
  onClose(isLeft: boolean): void
}

/** A text field for an entry's name. Enter or leaving the field confirms the name, Escape cancels. */
export function NameField({ initial = '', label, onName, onClose }: NameFieldProps) {
  const field = useRef<HTMLInputElement>(null)
  const [name, setName] = useState(initial)
  const isFinished = useRef(false)

  const finish = async (confirms: boolean, isBlurred = false) => {
    if (isFinished.current) return // blur also follows Enter and the removal of the field
    isFinished.current = true
    const wanted = name.trim()
    const isDone = !confirms || !wanted || wanted === initial || (await onName(wanted))
    const isLeft = isBlurred || !hasFocus(field.current)
    if (isDone || isLeft) onClose(isLeft)
    else isFinished.current = false
  }
  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation() // the tree must not handle these keys
    if (isComposing(event)) return
    if (event.key === 'Enter' || event.key === 'Escape') void finish(event.key === 'Enter')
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
      onBlur={() => void finish(true, true)}
      onClick={(event) => event.stopPropagation()}
    />
  )
}

/** Returns whether the field has the focus, or had it until it was removed, so that nothing has it now. */
const hasFocus = (field: Element | null) =>
  document.activeElement === field || document.activeElement === document.body

/** Returns the length of the part to select: users mostly keep the extension. */
function lengthWithoutExtension(name: string): number {
  const extension = fileExtensionOf(name)
  return extension ? name.length - extension.length - 1 : name.length
}
