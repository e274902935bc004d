import { useEffect, useEffectEvent, useState } from 'react'
import { messageOf } from '../../../shared/result'
import { askIfSure } from '../controls/overlays/ask'
import { readPlugin, type ShownPlugin } from './readPlugin'

/** The installed plugins, and functions to change them. `error` is the last error message. */
export function usePlugins() {
  const [plugins, setPlugins] = useState<ShownPlugin[]>([])
  const [isLoading, setLoading] = useState(true)
  const [isInstalling, setInstalling] = useState(false)
  const [error, setError] = useState('')

  /** Reads the list. Returns an error message, or "" if there is none. */
  const read = () =>
    hostApi.plugin.list().then((result) => {
      if (!result.success) return result.error || '加载插件列表失败'
      setPlugins(result.plugins.map(readPlugin))
      return ''
    }, messageOf)
  const load = () =>
    read().then((failed) => {
      setError(failed)
      setLoading(false)
    })
  const begin = useEffectEvent(load)
  useEffect(() => void begin(), [])

  /**
   * Runs an action that returns an error message if it fails. The list is always read again, because a failed
   * action may have changed something.
   */
  const act = async (action: () => Promise<string | undefined>) => {
    setError('')
    const failed = await action().catch(messageOf)
    setError((await read()) || (failed ?? ''))
    return failed === undefined
  }

  return {
    ...{ plugins, isLoading, isInstalling, error },
    reload() {
      setLoading(true)
      void load()
    },
    activate: (id: string) =>
      act(async () => {
        const result = await hostApi.plugin.activate(id)
        return result.success ? undefined : `激活 "${id}" 失败：${result.error}`
      }),
    deactivate: (id: string) =>
      act(async () => {
        await hostApi.plugin.deactivate(id)
        return undefined
      }),
    async uninstall(id: string) {
      if (!(await askIfSure('卸载插件', '卸载', `确定要卸载插件 "${id}" 吗？`))) return
      await act(async () => {
        const result = await hostApi.plugin.uninstall(id)
        return result.success ? undefined : result.error || '卸载失败'
      })
    },
    /** Installs a package. Returns whether that worked. If the user declined, no error is shown. */
    async install(packageName: string, registry: string) {
      setInstalling(true)
      const isThere = await act(async () => {
        const result = await hostApi.plugin.installNpm(packageName, registry)
        if (result.success) return undefined
        return result.isDeclined ? '' : result.error || 'npm 安装失败'
      })
      setInstalling(false)
      return isThere
    },
  }
}

export type Plugins = ReturnType<typeof usePlugins>
