import { create } from 'zustand'

const MOST_LINES = 5000

export const useOutput = create<{ lines: string[] }>()(() => ({ lines: [] }))

/** What the editor's helpers have to say of their work, for whoever wants to know. */
export function appendOutput(text: string): void {
  useOutput.setState(({ lines }) => ({
    lines: [...lines, ...text.trimEnd().split(/\r?\n/)].slice(-MOST_LINES),
  }))
}

export const clearOutput = (): void => useOutput.setState({ lines: [] })
