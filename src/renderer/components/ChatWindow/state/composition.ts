/** Actions to run after the input method has finished a word; undefined while no input method is active. */
let waiting: (() => void)[] | undefined

export const beginComposition = (): void => void (waiting ??= [])

export function endComposition(): void {
  const acts = waiting ?? []
  waiting = undefined
  for (const act of acts) act()
}

/**
 * Runs an action, but waits for an active input method, because changing the text would break the word that is being
 * typed.
 */
export const afterComposition = (act: () => void): void => (waiting ? void waiting.push(act) : act())
