import { create } from 'zustand'

const useKept = create<Record<string, unknown>>()(() => ({}))

/** Like `useState`, but the state survives when the row is removed because it has scrolled out of view. */
export function useKeptState<State>(key: string, initial: State): [State, (next: State) => void] {
  const state = useKept((kept) => (key in kept ? (kept[key] as State) : initial))
  return [state, (next) => useKept.setState({ [key]: next })]
}

/** Returns such a state once, without subscribing to it. */
export const keptState = (key: string): unknown => useKept.getState()[key]

/** Restores the scroll positions inside an element when it is rendered again. */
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
