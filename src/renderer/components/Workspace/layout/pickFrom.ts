import { create } from 'zustand'
import { useLayout } from './useLayout'

export interface PaletteCommand {
  id: string
  label: string
  category: string
  /** Of the menu's entry that does the same, written as there. */
  keys?: string
  run(): unknown
}

/** A list of one's own that the palette offers, while it is open. */
export const usePickList = create<{ commands: PaletteCommand[] | null }>()(() => ({ commands: null }))

/** Lets the user choose one, which is then run. */
export function pickFrom(commands: PaletteCommand[]): void {
  useLayout.setState({ palette: null })
  usePickList.setState({ commands })
}

export function closePalette(): void {
  useLayout.setState({ palette: null })
  usePickList.setState({ commands: null })
}
