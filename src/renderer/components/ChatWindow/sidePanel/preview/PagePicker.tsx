import { useEffect, useRef } from 'react'
import type { PreviewPicker } from '../../../../../shared/hostApi/preview'

/**
 * Shows a date, time or colour picker at the position of a field in the previewed page, whose own picker isn't part of
 * the picture.
 */
export function PagePicker({ picker }: { picker: PreviewPicker }) {
  const { type, min, max, step, x, y, width, height } = picker
  const field = useRef<HTMLInputElement>(null)
  useEffect(() => {
    field.current!.value = picker.value
    field.current!.showPicker()
  }, [picker])
  return (
    <input
      ref={field}
      aria-hidden
      tabIndex={-1}
      {...{ type, min, max, step }}
      style={{ left: x, top: y, width, height }}
      onInput={({ currentTarget: { value } }) => void hostApi.previewBrowser.input({ kind: 'choice', value })}
    />
  )
}
