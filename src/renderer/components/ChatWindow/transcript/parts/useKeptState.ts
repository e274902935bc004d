import { create } from 'zustand'

const useKept = create<Record<string, unknown>>()(() => ({}))

/** What is typed, chosen or unfolded in a row. It outlives the row, which is taken down when it scrolls out of sight. */
export function useKeptState<State>(key: string, initial: State): [State, (next: State) => void] {
  const state = useKept((kept) => (key in kept ? (kept[key] as State) : initial))
  return [state, (next) => useKept.setState({ [key]: next })]
}

/** The same for whoever only wants to know it once. */
export const keptState = (key: string): unknown => useKept.getState()[key]

/** Has whatever scrolls in an element stand where the reader left it, when it is drawn again. */
export function keepScrolled(key: string, element: HTMLElement): () => void {
  const places = (keptState(key) ?? new Map()) as Map<number, number>
  const within = element.getElementsByTagName('*')
  for (const [at, top] of places) within[at]?.scrollTo({ top })
  const onScroll = ({ target }: Event) => {
    if (target instanceof Element) places.set([...within].indexOf(target), target.scrollTop)
    useKept.setState({ [key]: places })
  }
  element.addEventListener('scroll', onScroll, { capture: true, passive: true })
  return () => element.removeEventListener('scroll', onScroll, { capture: true })
}
