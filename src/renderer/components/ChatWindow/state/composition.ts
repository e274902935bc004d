/** What is to be done once the word that an input method is at stands. None while it is at none. */
let waiting: (() => void)[] | undefined

export const beginComposition = (): void => void (waiting ??= [])

export function endComposition(): void {
  const acts = waiting ?? []
  waiting = undefined
  for (const act of acts) act()
}

/** A text that changes under an input method would cut its word in two. */
export const afterComposition = (act: () => void): void => (waiting ? void waiting.push(act) : act())
