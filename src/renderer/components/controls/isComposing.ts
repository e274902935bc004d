import type { KeyboardEvent } from 'react'

/** Whether a key belongs to an input method that is at work: Enter also takes over what it proposes. */
export const isComposing = ({ nativeEvent, keyCode }: KeyboardEvent): boolean =>
  nativeEvent.isComposing || keyCode === 229
