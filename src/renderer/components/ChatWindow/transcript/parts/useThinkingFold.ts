import { create } from 'zustand'

const useAllThinking = create<{ isOpen: boolean; turn: number }>()(() => ({ isOpen: false, turn: 0 }))

/** Expands or collapses the thoughts of all messages, even if the reader has changed single ones before. */
export const toggleAllThinking = (): void =>
  useAllThinking.setState(({ isOpen, turn }) => ({ isOpen: !isOpen, turn: turn + 1 }))

/** Returns the state of a collapsible thought. It is expanded while the model is thinking. */
export function useThinkingFold(key: string, isRunning: boolean): { rowKey: string; isOpenAtFirst: boolean } {
  const { isOpen, turn } = useAllThinking()
  return { rowKey: `${key}:${turn}`, isOpenAtFirst: isOpen || isRunning }
}
