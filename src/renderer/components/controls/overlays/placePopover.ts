const GAP_PX = 6
const MAX_HEIGHT_PX = 420

/** Places a popover above or below its button, where there is more room. */
export function placePopover(popover: HTMLElement, button: HTMLElement): void {
  const { left, right, top, bottom, width } = button.getBoundingClientRect()
  const isLow = top + bottom > innerHeight
  const isRight = left + right > innerWidth
  Object.assign(popover.style, {
    inset: [
      isLow ? 'auto' : `${bottom + GAP_PX}px`,
      isRight ? `${innerWidth - right}px` : 'auto',
      isLow ? `${innerHeight - top + GAP_PX}px` : 'auto',
      isRight ? 'auto' : `${left}px`,
    ].join(' '),
    minWidth: `${width}px`,
    maxHeight: `${Math.min(MAX_HEIGHT_PX, (isLow ? top : innerHeight - bottom) - 2 * GAP_PX)}px`,
  })
}
