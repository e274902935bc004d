import { create } from 'zustand'

const MAX_LINES = 5000

export const useOutput = create<{ lines: string[] }>()(() => ({ lines: [] }))

/** Adds the output of language servers and similar helpers to the output panel. */
export function appendOutput(text: string): void {
  useOutput.setState(({ lines }) => ({
    lines: [...lines, ...text.trimEnd().split(/\r?\n/)].slice(-MAX_LINES),
  }))
}

export const clearOutput = (): void => useOutput.setState({ lines: [] })
