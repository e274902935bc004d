import type { Subscribe } from '../result'

export interface WindowApi {
  isFullscreen(): Promise<boolean>
  /** Sets the zoom level from -5 to 5. 0 is the normal size, and each step is a factor of 1.2. */
  setZoom(level: number): Promise<void>
  onFullscreenChange: Subscribe<[boolean]>
  /** A frame of the page could not load its address. */
  onFrameFailed: Subscribe<[{ url: string; error: string }]>
}

export interface MenuState {
  /** Determines which menu is shown. */
  view: 'chat' | 'editor'
  /** While false, only the menu entries for the window are enabled. */
  signedIn: boolean
  sidebarVisible: boolean
  fullscreen: boolean
  /** Whether the editor saves files automatically. */
  autoSave: boolean
  /** The keyboard shortcuts for debugging steps work only while this is set. */
  isDebugging: boolean
}

export interface MenuApi {
  updateState(partial: Partial<MenuState>): Promise<void>
  onAction: Subscribe<[action: string, extra: Record<string, unknown>]>
}
