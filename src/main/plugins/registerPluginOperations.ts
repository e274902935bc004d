import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { PluginRecord, PluginSummary } from '../../shared/hostApi/plugin'
import { resultWith, failure, type Failure } from '../../shared/result'
import { getAppRoot } from '../base/program/appFolders'
import type { Bridge } from '../bridge/bridge'
import type { DesktopShell } from '../desktop/DesktopShell'
import type { ToolRegistry } from '../tools/registry/ToolRegistry'
import { searchPackages } from './packages/registry'
import { PluginInstaller, type Candidate } from './PluginInstaller'
import { PluginManager } from './PluginManager'
import { readPackageFile } from './readManifest'

interface PluginServices {
  shell: Pick<DesktopShell, 'messageBox'>
  toolRegistry: ToolRegistry
  /** The folder that contains a subfolder for each of the user's plugins. */
  folder: string
}

/** Registers the handlers of `plugin.*`, and activates all plugins. */
export function registerPluginOperations(
  bridge: Bridge,
  { shell, toolRegistry, folder }: PluginServices,
): void {
  const manager = new PluginManager(folder, toolRegistry)
  const installer = new PluginInstaller(manager, confirmInstallation(shell))
  startPlugins(manager).catch((error: unknown) => console.error('[Plugin] start error:', error))

  bridge.handle('plugin', {
    scan: () => resultWith(async () => ({ plugins: (await manager.scanPlugins()).map(plainRecord) })),
    list: async () => ({ success: true, plugins: await Promise.all(manager.listPlugins().map(summaryOf)) }),
    get(id) {
      const plugin = manager.getPlugin(id)
      return plugin ? { success: true, plugin: plainRecord(plugin) } : notFound
    },
    getActive() {
      const active = manager.listPlugins().filter(({ status }) => status === 'activated')
      return {
        success: true,
        plugins: active.map(({ manifest: { id, name, version } }) => ({ id, name, version })),
      }
    },
    async activate(id) {
      if (await manager.activatePlugin(id)) return { success: true }
      return { success: false, error: manager.getPlugin(id)?.error || 'Activation failed' }
    },
    deactivate: (id) => ({ success: manager.deactivatePlugin(id) }),
    async activateAll() {
      const outcome = await manager.activateAll()
      return { ok: outcome.failed.length === 0, ...outcome }
    },
    deactivateAll() {
      manager.deactivateAll()
      return { success: true }
    },
    install: (path) => installed(() => installer.installPlugin(path)),
    installNpm: (name, registry) => installed(() => installer.installFromNpm(name, registry)),
    searchNpm: (query, registry) =>
      resultWith(async () => ({ results: await searchPackages(query, registry) })),
    uninstall: (id) =>
      manager.uninstallPlugin(id).then((isThere) => (isThere ? { success: true } : notFound), failure),
    listExtensionPoints: () => manager.listExtensionPoints(),
    getExtensionPointContributions: (point) => ({
      success: true,
      contributions: manager.getExtensionPointContributions(point),
    }),
  })
}

async function startPlugins(manager: PluginManager): Promise<void> {
  await manager.scanPlugins()
  const builtIn = join(getAppRoot() ?? '', 'resources', 'plugins')
  if (existsSync(builtIn)) await manager.scanDirectory(builtIn)
  await manager.activateAll()
}

const confirmInstallation = (shell: PluginServices['shell']) => async (candidate: Candidate) => {
  const { name, version, publisher, from, replaces } = candidate
  const replaced = replaces ? `\n替换已安装的：${replaces}` : ''
  const answer = await shell.messageBox({
    text: `安装插件 ${name}？`,
    detail: `版本：${version}\n发布者：${publisher}\n来源：${from}${replaced}\n\n插件的代码能做本程序能做的一切。只安装你信任的插件。`,
    buttons: ['取消', '安装'],
  })
  return answer === 1
}

const notFound: Failure = { success: false, error: 'Plugin not found' }

async function installed(install: () => Promise<PluginRecord | undefined>) {
  const answer = await resultWith(async () => ({ plugin: await install() }))
  if (!answer.success) return answer
  const { plugin } = answer
  if (!plugin) return { success: false as const, error: '已取消安装', isDeclined: true as const }
  return { success: true as const, plugin: plainRecord(plugin) }
}

/** Returns only the fields that can be sent to the page. */
function plainRecord({ manifest, path, status, installedAt, error }: PluginRecord): PluginRecord {
  return { manifest, path, status, installedAt, error }
}

async function summaryOf(plugin: PluginRecord): Promise<PluginSummary> {
  const { manifest, path, status, error, installedAt } = plugin
  const { id, name, version, description, author, categories, contributes, activationEvents, icon } = manifest
  const packageFile = await readPackageFile(path)
  return {
    ...{ id, name, version, description, author, categories, contributes, activationEvents },
    ...{ status, error, installedAt, hasIcon: Boolean(icon) },
    ...{ packageName: packageFile?.name, packageVersion: packageFile?.version },
  }
}
