import { useEffect, useEffectEvent, useRef } from 'react'
import type { Workspace } from '../../../../shared/hostApi/workspace'
import { parseRecord } from '../../../../shared/record'
import { isEditorWindow } from '../../../editorWindow'
import { currentUserKey } from '../../../services/session/currentUserKey'
import { getSetting, hydrateSettings, removeSetting, setSetting } from '../../../storage/settingsDb'
import { pathExists } from '../../controls/files/pathExists'
import { folderPath, openFolder, useFolder } from './useFolder'

/** The user is part of the setting's key, so that nobody gets the folder of another user. */
const settingOfUser = () => `editor.folder:${currentUserKey()}`

interface FirstFolder {
  isShown: boolean
  /** The folder that has unsaved text from the last session. */
  unsaved: Promise<Workspace | null>
  /** The folder that the chat works in. */
  chatFolder?: Workspace | null
}

/**
 * Opens a folder when the editor is shown: the one with unsaved text, else
 * the chat's, else the last one. It follows the chat's folder until the user
 * opens another. A separate editor window takes its folder from its address.
 */
export function useFirstFolder({ isShown, unsaved, chatFolder }: FirstFolder): void {
  /** The last folder that was opened automatically. */
  const openedAutomatically = useRef<string>(undefined)
  const isFirst = useRef(true)
  const openFirstFolder = useEffectEvent(async () => {
    const waiting = isFirst.current ? await unsaved : null
    const folder = waiting ?? chatFolder ?? (isFirst.current ? await lastFolder() : null)
    isFirst.current = false
    const isFree = !folderPath() || folderPath() === openedAutomatically.current
    if (!folder || !isFree || folder.path === folderPath()) return
    openedAutomatically.current = folder.path
    openFolder(folder)
  })
  useEffect(() => {
    if (isShown && !isEditorWindow()) void openFirstFolder()
  }, [isShown])
  useEffect(() => {
    if (isEditorWindow()) return
    return useFolder.subscribe(({ folder }) =>
      folder ? setSetting(settingOfUser(), JSON.stringify(folder)) : removeSetting(settingOfUser()),
    )
  }, [])
}

async function lastFolder(): Promise<Workspace | null> {
  await hydrateSettings()
  const { path, name } = parseRecord(getSetting(settingOfUser())) ?? {}
  if (typeof path !== 'string' || typeof name !== 'string') return null
  return (await pathExists(path)) ? { path, name } : null
}
