import type { KeyboardEvent } from 'react'

/** Whether a key belongs to an input method that is at work: Enter also takes over what it proposes. */
export const isComposing = ({ nativeEvent, keyCode }: KeyboardEvent): boolean =>
  nativeEvent.isComposing || keyCode === 229

/** For a field's keys: Enter acts, unless it ends an input method's word. */
export const onEnter = (act: () => unknown) => (event: KeyboardEvent) => {
  if (event.key === 'Enter' && !isComposing(event)) void act()
}
