import { useSyncExternalStore } from 'react'
import { nearestDecision, trustDecisions, TRUSTED_FOLDERS } from '../../../../shared/folderTrust'
import { fileNameOf } from '../../../fileTypes/fileTypes'
import { setTrust } from '../../../storage/folderTrust'
import { getSetting, hydrateSettings, subscribeSettings } from '../../../storage/settingsDb'
import { askToChoose } from '../../controls/overlays/ask'
import { folderPath, useFolder } from './useFolder'

/** Returns whether programs from the folder may run; undefined if the user hasn't decided. */
export function isFolderTrusted(folder: string): boolean | undefined {
  const nearest = nearestDecision(folder, trustDecisions(getSetting(TRUSTED_FOLDERS)))
  if (nearest?.isTrusted) return true
  return nearest?.folder === folder ? false : undefined
}

/** Returns whether the open folder is trusted. */
export function useTrust(): boolean | undefined {
  const path = useFolder(({ folder }) => folder?.path)
  return useSyncExternalStore(subscribeSettings, () =>
    path === undefined ? undefined : isFolderTrusted(path),
  )
}

/**
 * Asks whether to trust the open folder, unless the user has decided before. If the dialog is closed without an
 * answer, it appears again the next time.
 */
export async function askForTrust(folder: string): Promise<void> {
  await hydrateSettings()
  if (isFolderTrusted(folder) !== undefined || folderPath() !== folder) return
  const isTrusted = await askToChoose({
    title: `信任“${fileNameOf(folder)}”里的代码吗？`,
    message:
      '查错、补全、跳转，以及智能体改完代码后的检查，会运行这个项目自带的程序。不清楚代码来历的话，请先不要信任：照样可以查看和编辑文件，以后也能在“问题”面板里改变主意。',
    choices: [
      { label: '暂不信任', answer: false },
      { label: '信任', answer: true },
    ],
    isUnexpected: true,
    closeWhen: leaving(folder),
  })
  if (isTrusted !== null) await setTrust(folder, isTrusted)
}

/** Resolves when another folder is opened, or none. */
const leaving = (folder: string): Promise<void> =>
  new Promise((resolve) => {
    const unsubscribe = useFolder.subscribe(() => {
      if (folderPath() === folder) return
      unsubscribe()
      resolve()
    })
  })
