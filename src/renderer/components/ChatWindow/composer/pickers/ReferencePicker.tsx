/*
 * Turns the table of references into picker rows. An entry that needs a folder stays visible
 * without one, but is disabled and asks the user to choose a folder.
 */
import { PickerPanel, PickerRow, type PickerProps } from './PickerPanel'
import { isAvailable, REFERENCES } from './references'

/** Lists what can be mentioned with "@". The choice is attached to the next message. */
export function ReferencePicker({ conversation, onChosen, onClose }: PickerProps) {
  const { id, workspacePath = '' } = conversation
  return (
    <PickerPanel onClose={onClose} label="引用上下文">
      {REFERENCES.map((reference) => {
        const isPossible = isAvailable(reference, conversation)
        return (
          <PickerRow
            key={reference.label}
            icon={reference.icon}
            label={reference.label}
            description={isPossible ? reference.description : '先在输入框下面选择文件夹'}
            isDisabled={!isPossible}
            onChoose={() => {
              // This isn't awaited: the picker reports the choice at once, while the content may
              // still be loading.
              void reference.attach(id, workspacePath)
              onChosen()
            }}
          />
        )
      })}
    </PickerPanel>
  )
}
