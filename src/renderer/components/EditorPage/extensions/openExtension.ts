import type { InstalledExtension } from '../../../../shared/hostApi/extension'
import { addTab, tabById, useTabs } from '../tabs/useTabs'

const PREFIX = 'ext:'

export const extensionIdOf = (tabId: string): string => tabId.slice(PREFIX.length)

/** Opens a tab with the details of an extension, or activates it if it is open. */
export function openExtension({ id, displayName }: Pick<InstalledExtension, 'id' | 'displayName'>): void {
  const tabId = PREFIX + id.toLowerCase()
  if (tabById(tabId)) return useTabs.setState({ activeTabId: tabId })
  addTab({ id: tabId, name: displayName, language: '', isModified: false, kind: 'extension' })
}
