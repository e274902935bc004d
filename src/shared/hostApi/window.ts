import type { Subscribe } from '../result'

export interface WindowApi {
  isFullscreen(): Promise<boolean>
  /** 0 is normal size, each step a factor of 1.2; from -5 to 5. */
  setZoom(level: number): Promise<void>
  onFullscreenChange: Subscribe<[boolean]>
  /** A frame of the page could not load its address. */
  onFrameFailed: Subscribe<[{ url: string; error: string }]>
}

export interface MenuState {
  /** Which menu is wanted. */
  view: 'chat' | 'editor'
  /** Before that, only what belongs to the window can be chosen. */
  signedIn: boolean
  sidebarVisible: boolean
  fullscreen: boolean
  /** Of the editor's files. */
  autoSave: boolean
  /** Steps have their keys only then. */
  isDebugging: boolean
}

export interface MenuApi {
  updateState(partial: Partial<MenuState>): Promise<void>
  onAction: Subscribe<[action: string, extra: Record<string, unknown>]>
}
