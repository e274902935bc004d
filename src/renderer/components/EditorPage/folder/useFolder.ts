import { create } from 'zustand'
import type { Workspace } from '../../../../shared/hostApi/workspace'

/** The folder that is open in the editor. */
export const useFolder = create<{ folder: Workspace | null }>()(() => ({ folder: null }))

export const openFolder = (folder: Workspace): void => useFolder.setState({ folder })
export const closeWorkspace = (): void => useFolder.setState({ folder: null })

export async function openFolderDialog(): Promise<void> {
  const folder = await hostApi.workspace.openFolder()
  if (folder) openFolder(folder)
}

/** Returns the open folder's path, exactly as file operations and events use it. */
export const folderPath = () => useFolder.getState().folder?.path
