import { create } from 'zustand'

const useAllThinking = create<{ isOpen: boolean; turn: number }>()(() => ({ isOpen: false, turn: 0 }))

/** Unfolds all that was thought, or folds it again, whatever the reader did with single thoughts before. */
export const toggleAllThinking = (): void =>
  useAllThinking.setState(({ isOpen, turn }) => ({ isOpen: !isOpen, turn: turn + 1 }))

/** How a thought is folded. While the model is at it, it is open. */
export function useThinkingFold(key: string, isRunning: boolean): { rowKey: string; isOpenAtFirst: boolean } {
  const { isOpen, turn } = useAllThinking()
  return { rowKey: `${key}:${turn}`, isOpenAtFirst: isOpen || isRunning }
}
