import type { InstalledExtension } from '../../../../shared/hostApi/extension'
import { addTab, tabById, useTabs } from '../tabs/useTabs'

const PREFIX = 'ext:'

export const extensionIdOf = (tabId: string): string => tabId.slice(PREFIX.length)

/** Shows what there is to know of an extension in a tab, or the tab that does. */
export function openExtension({ id, displayName }: Pick<InstalledExtension, 'id' | 'displayName'>): void {
  const tabId = PREFIX + id.toLowerCase()
  if (tabById(tabId)) return useTabs.setState({ activeTabId: tabId })
  addTab({ id: tabId, name: displayName, language: '', isModified: false, kind: 'extension' })
}
