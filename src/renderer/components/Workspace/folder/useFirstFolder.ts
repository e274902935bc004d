import { useEffect, useEffectEvent } from 'react'
import type { Workspace } from '../../../../shared/hostApi/workspace'
import { parseRecord } from '../../../../shared/record'
import { isEditorWindow } from '../../../editorWindow'
import { getSetting, hydrateSettings, removeSetting, setSetting } from '../../../storage/settingsDb'
import { isThere } from '../../controls/files/isThere'
import { folderPath, openFolder, useFolder } from './useFolder'

const SETTING = 'editor.folder'

/**
 * The editor begins in the folder where text waits to be saved, else in the chat's, else in the one that was open last.
 * A window of its own has its folder in its address.
 */
export function useFirstFolder(unsaved: Promise<Workspace | null>, chatFolder?: Workspace | null): void {
  const open = useEffectEvent(async () => {
    const folder = (await unsaved) ?? chatFolder ?? (await lastFolder())
    if (folder && !folderPath()) openFolder(folder)
  })
  useEffect(() => {
    if (isEditorWindow()) return
    void open()
    return useFolder.subscribe(({ folder }) =>
      folder ? setSetting(SETTING, JSON.stringify(folder)) : removeSetting(SETTING),
    )
  }, [])
}

async function lastFolder(): Promise<Workspace | null> {
  await hydrateSettings()
  const { path, name } = parseRecord(getSetting(SETTING)) ?? {}
  if (typeof path !== 'string' || typeof name !== 'string') return null
  return (await isThere(path)) ? { path, name } : null
}
