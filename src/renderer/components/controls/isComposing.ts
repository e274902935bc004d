import type { KeyboardEvent } from 'react'

/** Returns whether a key press belongs to an input method, where Enter confirms a suggestion. */
export const isComposing = ({ nativeEvent, keyCode }: KeyboardEvent): boolean =>
  nativeEvent.isComposing || keyCode === 229

/** Returns a key handler that calls `act` on Enter, except while an input method is active. */
export const onEnter = (act: () => unknown) => (event: KeyboardEvent) => {
  if (event.key === 'Enter' && !isComposing(event)) void act()
}
