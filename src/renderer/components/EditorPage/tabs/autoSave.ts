import { useSyncExternalStore } from 'react'
import { getSetting, setSetting, subscribeSettings } from '../../../storage/settingsDb'
import { showToast } from '../../controls/overlays/Toast'
import { saveSilently, saveTab } from './saveTab'
import { tabById, useTabs } from './useTabs'

const SETTING = 'editor.autoSave'

export const isAutoSaveOn = () => getSetting(SETTING) !== '0'
export const useAutoSave = (): boolean => useSyncExternalStore(subscribeSettings, isAutoSaveOn)

export function toggleAutoSave(): void {
  const isOn = !isAutoSaveOn()
  setSetting(SETTING, isOn ? '1' : '0')
  showToast(isOn ? '✅ 已开启自动保存（失焦时保存）' : '已关闭自动保存')
}

/**
 * Elements that belong to the editor or act on its tabs. Focusing them doesn't save, because the user may be
 * about to close a tab without saving.
 */
const EDITOR_ELEMENTS = '.monaco-editor, .editor-tab, dialog, [role="menu"]'

/**
 * Saves modified files whenever the user moves to another tab, another part of the page or another window.
 */
export function saveOnLeave(): void {
  const save = () => void (isAutoSaveOn() && saveSilently())
  for (const event of ['blur', 'beforeunload']) window.addEventListener(event, save)
  window.addEventListener('focusin', ({ target }) => {
    if (!(target as Element).closest(EDITOR_ELEMENTS)) save()
  })
  useTabs.subscribe(({ activeTabId }, { activeTabId: left }) => {
    if (left && left !== activeTabId && tabById(left)?.isModified && isAutoSaveOn())
      void saveTab(left, { silent: true })
  })
}
