import type { PreviewPicker } from '../../../../../shared/hostApi/preview'

/** What `handOverPickers` leaves in its world of the page. */
export interface PickerWorld {
  /** The one that was pressed since it was last asked for. */
  pressedPicker(): PreviewPicker | undefined
  choose(value: string): void
}

/**
 * Calendars, clocks and palettes are windows that the page's picture lacks: whoever looks at it opens one of his own,
 * and gives back what was chosen. It runs in the page, so it knows nothing from here.
 */
export function handOverPickers(): void {
  const calendarSignWidth = 30
  let field: HTMLInputElement | undefined
  let isAsked = false
  const listener = (event: MouseEvent) => {
    const { target } = event
    if (!(target instanceof HTMLInputElement) || target.readOnly) return
    const isOnSign = event.clientX > target.getBoundingClientRect().right - calendarSignWidth
    const hasSign = /^(?:date|datetime-local|month|week|time)$/.test(target.type)
    if (target.type !== 'color' && !(hasSign && isOnSign)) return
    event.preventDefault()
    field = target
    isAsked = true
  }
  addEventListener('click', listener, true)
  const world: PickerWorld = {
    pressedPicker() {
      if (!field || !isAsked) return undefined
      isAsked = false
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
