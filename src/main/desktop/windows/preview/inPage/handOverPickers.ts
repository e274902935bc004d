import type { PreviewPicker } from '../../../../../shared/hostApi/preview'

/** The functions that `handOverPickers` adds to its isolated world in the page. */
export interface PickerWorld {
  /** Returns the picker that was clicked since the last call. */
  pressedPicker(): PreviewPicker | undefined
  choose(value: string): void
}

/**
 * Reports clicks on inputs for dates, times and colours. Their pickers are separate windows, which are missing in the
 * page's picture, so the program's window shows its own picker and returns the chosen value. The function runs in the
 * page, so it can't use anything else from this file.
 */
export function handOverPickers(): void {
  const iconWidth = 30
  let field: HTMLInputElement | undefined
  let isClicked = false
  const listener = (event: MouseEvent) => {
    const { target } = event
    if (!(target instanceof HTMLInputElement) || target.readOnly) return
    const isOnIcon = event.clientX > target.getBoundingClientRect().right - iconWidth
    const hasIcon = /^(?:date|datetime-local|month|week|time)$/.test(target.type)
    if (target.type !== 'color' && !(hasIcon && isOnIcon)) return
    event.preventDefault()
    field = target
    isClicked = true
  }
  addEventListener('click', listener, true)
  const world: PickerWorld = {
    pressedPicker() {
      if (!field || !isClicked) return undefined
      isClicked = false
      const { type, value, min, max, step } = field
      const { x, y, width, height } = field.getBoundingClientRect()
      return { type, value, min, max, step, x, y, width, height }
    },
    choose(value) {
      if (!field) return
      field.value = value
      for (const name of ['input', 'change']) field.dispatchEvent(new Event(name, { bubbles: true }))
    },
  }
  Object.assign(globalThis, world)
}
