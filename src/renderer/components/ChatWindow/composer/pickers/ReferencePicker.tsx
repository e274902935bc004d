import { addReference, useChoices } from '../../state/choices'
import { CONTEXT_REFERENCE_TYPES } from '../../state/contextReferenceTypes'
import { PickerPanel, PickerRow, type PickerProps } from './PickerPanel'

/** What can be named with an at sign. */
export function ReferencePicker({ onChosen, onClose }: PickerProps) {
  const references = useChoices(({ references }) => references)
  return (
    <PickerPanel onClose={onClose} label="引用上下文">
      {CONTEXT_REFERENCE_TYPES.map(({ type, ...texts }) => (
        <PickerRow
          key={type}
          {...texts}
          isUsed={references.includes(type)}
          onChoose={() => {
            addReference(type)
            onChosen()
          }}
        />
      ))}
    </PickerPanel>
  )
}
