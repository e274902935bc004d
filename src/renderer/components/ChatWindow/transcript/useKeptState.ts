import { create } from 'zustand'

const useKept = create<Record<string, unknown>>()(() => ({}))

/** What is typed or chosen in a row. It outlives the row, which is taken down when it scrolls out of sight. */
export function useKeptState<State>(key: string, initial: State): [State, (next: State) => void] {
  const state = useKept((kept) => (key in kept ? (kept[key] as State) : initial))
  return [state, (next) => useKept.setState({ [key]: next })]
}
