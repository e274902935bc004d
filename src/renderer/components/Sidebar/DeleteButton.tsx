/*
 * Opens a question in a native popover, which the browser shows and hides through popoverTarget.
 * React state only decides whether the question is rendered inside it: it is added just before
 * opening and removed after closing. Both answers hide the popover, but only the confirming one
 * calls onDelete.
 */
import { useId, useRef, useState } from 'react'
import { Button, IconButton } from '../controls/buttons/Button'
import { placePopover } from '../controls/overlays/placePopover'

interface DeleteButtonProps {
  label: string
  /** Shows the label instead of an icon. */
  isText?: boolean
  title: string
  message?: string
  confirmLabel?: string
  onDelete(): void
}

/** A button that asks for confirmation in a popover before it deletes. */
export function DeleteButton(props: DeleteButtonProps) {
  const { label, isText, title, message, confirmLabel = '删除', onDelete } = props
  const id = useId()
  const trigger = useRef<HTMLButtonElement>(null)
  const [isAsking, setAsking] = useState(false)
  // Spread onto both answers, so the browser closes the popover and no click handler has to.
  const close = { popoverTarget: id, popoverTargetAction: 'hide' } as const
  return (
    <>
      {isText ? (
        <Button ref={trigger} kind="quiet" popoverTarget={id}>
          {label}
        </Button>
      ) : (
        <IconButton ref={trigger} icon="Trash2" size={14} label={label} popoverTarget={id} />
      )}
      <div
        id={id}
        className="conversation-question"
        popover="auto"
        role="alertdialog"
        aria-label={title}
        onBeforeToggle={({ newState, currentTarget }) => {
          // Runs before the popover opens and also before it closes.
          placePopover(currentTarget, trigger.current!)
          // Rendering the question at this point means that its buttons exist when onToggle looks
          // for one to focus.
          if (newState === 'open') setAsking(true)
        }}
        onToggle={({ newState, currentTarget }) => {
          // The first button is the one that cancels, so pressing Enter right after opening
          // deletes nothing.
          if (newState === 'open') currentTarget.querySelector('button')?.focus()
          else setAsking(false) // only now, so that the browser returns the focus to the trigger
        }}
      >
        {isAsking && (
          <>
            <strong>{title}</strong>
            {message && <p>{message}</p>}
            <footer>
              <Button {...close}>取消</Button>
              <Button {...close} kind="primary" isDanger onClick={onDelete}>
                {confirmLabel}
              </Button>
            </footer>
          </>
        )}
      </div>
    </>
  )
}
