import { create } from 'zustand'
import type { Workspace } from '../../../../shared/hostApi/workspace'

/** The folder that the editor works in. */
export const useFolder = create<{ folder: Workspace | null }>()(() => ({ folder: null }))

export const openFolder = (folder: Workspace): void => useFolder.setState({ folder })
export const closeWorkspace = (): void => useFolder.setState({ folder: null })

export async function openFolderDialog(): Promise<void> {
  const folder = await hostApi.workspace.openFolder()
  if (folder) openFolder(folder)
}

/** The path that operations and events name it by, to the letter. */
export const folderPath = () => useFolder.getState().folder?.path
