/*
 * Keeps one shared list of installed extensions and a text for each running installation or
 * removal, for components to read. Both actions run through the same wrapper, which sets the text,
 * does the work, reads the list again and clears the text.
 */
import { useEffect } from 'react'
import { create } from 'zustand'
import type { InstalledExtension } from '../../../../shared/hostApi/extension'
import { askIfSure } from '../../controls/overlays/ask'
import { showToast } from '../../controls/overlays/Toast'
import { isSameId, onEnabledChange, setExtensionEnabled } from './enabled'

type Named = Pick<InstalledExtension, 'id' | 'displayName'>

interface Extensions {
  /** Undefined until the list has been read. */
  installed?: InstalledExtension[]
  /** The text for a running installation or removal, by the extension's id in lower case. */
  progress: Record<string, string | undefined>
}

const useExtensions = create<Extensions>()(() => ({ progress: {} }))

/** Returns the installed extensions; undefined until the list has been read. */
export function useInstalledExtensions(): InstalledExtension[] | undefined {
  useEffect(() => {
    void readInstalled()
    return onEnabledChange(() => void readInstalled()) // installing in another window enables the extension
  }, [])
  return useExtensions(({ installed }) => installed)
}

/**
 * Finds nothing until the list has been read, which this hook doesn't start itself.
 */
export const useInstalledExtension = (id: string): InstalledExtension | undefined =>
  useExtensions(({ installed }) => installed?.find((extension) => isSameId(extension.id, id)))

export const useExtensionProgress = (id: string): string | undefined =>
  useExtensions(({ progress }) => progress[id.toLowerCase()])

async function readInstalled(): Promise<void> {
  useExtensions.setState({ installed: await hostApi.extension.listInstalled() })
}

export const installExtension = ({ id, displayName }: Named): Promise<void> =>
  withProgress(id, '安装中...', async () => {
    const installed = await hostApi.extension.install(id)
    // A reported failure ends the action normally, so the list is still read again afterwards.
    if (!installed.success) return showToast(`❌ 安装 "${displayName}" 失败: ${installed.error}`)
    // Uses the id that the installation returned, not the requested one.
    await setExtensionEnabled(installed.id, true)
  })

export async function uninstallExtension({ id, displayName }: Named): Promise<void> {
  if (!(await askIfSure(`确定要卸载 "${displayName}" 吗？`, '卸载'))) return
  await withProgress(id, '卸载中...', async () => {
    const uninstalled = await hostApi.extension.uninstall(id)
    if (!uninstalled.success) return showToast(`❌ 卸载 "${displayName}" 失败: ${uninstalled.error}`)
    await setExtensionEnabled(id, false)
  })
}

/**
 * Ids are lowercased here and in `useExtensionProgress`, so that both use the same key. If the
 * action throws, the list isn't read again, but the text is still cleared and the caller gets the
 * error.
 */
async function withProgress(id: string, words: string, action: () => Promise<void>): Promise<void> {
  const key = id.toLowerCase()
  const setProgress = (work?: string) =>
    useExtensions.setState(({ progress }) => ({ progress: { ...progress, [key]: work } }))
  setProgress(words)
  try {
    await action()
    await readInstalled()
  } finally {
    // Without words the entry becomes undefined, which readers see as no running work.
    setProgress()
  }
}
