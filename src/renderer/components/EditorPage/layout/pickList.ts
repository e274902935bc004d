import { create } from 'zustand'
import { useLayout } from './useLayout'

export interface PaletteCommand {
  id: string
  label: string
  category: string
  /** The shortcut of the menu item that runs the same command, in the menu's notation. */
  keys?: string
  run(): unknown
}

/** Commands that replace the palette's usual ones while the user picks one of them. */
export const usePickList = create<{ commands: PaletteCommand[] | null }>()(() => ({ commands: null }))

/** Opens the palette with these commands; the chosen one is run. */
export function showPickList(commands: PaletteCommand[]): void {
  useLayout.setState({ palette: null })
  usePickList.setState({ commands })
}

export function closePalette(): void {
  useLayout.setState({ palette: null })
  usePickList.setState({ commands: null })
}
