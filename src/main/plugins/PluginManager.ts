import { mkdirSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Contribution, PluginManifest, PluginRecord } from '../../shared/hostApi/plugin'
import { isRecord, listOf } from '../../shared/record'
import { messageOf } from '../../shared/result'
import { TIMED_OUT, withTimeout } from '../base/processes/withTimeout'
import type { ToolRegistry } from '../tools/registry/ToolRegistry'
import { activateCode, hasCrashedProgram } from './activateCode'
import { createPluginApi, type Disposable } from './createPluginApi'
import { replaceFolder } from '../base/files/replaceFolder'
import { PluginTools } from './PluginTools'
import { readManifest } from './readManifest'

interface Plugin extends PluginRecord {
  /**
   * The result of the plugin's `activate` function. Its subscriptions are disposed when the plugin is deactivated.
   */
  context?: { subscriptions: Disposable[] }
  /** Set while the plugin is being activated. */
  start?: Promise<boolean>
}

/** The time limit for activating a plugin, because plugins are activated one after another. */
const startTimeoutMs = 15_000

/** Manages all plugins. A plugin's code runs in this process with all of its permissions. */
export class PluginManager {
  private readonly plugins = new Map<string, Plugin>()
  /** The tools of each plugin by its id. They are kept when the plugin is installed again. */
  private readonly tools = new Map<string, PluginTools>()
  private readonly contributions = new Map<string, Contribution[]>([
    ['agent:tools', []],
    ['agent:commands', []],
  ])

  constructor(
    readonly folder: string,
    private readonly registry: ToolRegistry,
  ) {
    mkdirSync(folder, { recursive: true })
  }

  /** Adds the plugins in the user's folder. */
  async scanPlugins(): Promise<PluginRecord[]> {
    const found = await readFolders(this.folder, 'scanPlugins')
    return found.map(({ manifest, path }) => {
      const known = this.plugins.get(manifest.id)
      if (known) return Object.assign(known, { manifest, path })
      const plugin = this.add(manifest, path)
      if (!hasCrashedProgram(path)) return plugin
      return Object.assign(plugin, { status: 'error', error: '上次启动它时程序中断了，所以没有自动启动' })
    })
  }

  /** Adds the plugins that come with the program, except those that the user has installed, too. */
  async scanDirectory(folder: string): Promise<PluginRecord[]> {
    const found = await readFolders(folder, 'scanDirectory')
    return found.flatMap(({ manifest, path }) =>
      this.plugins.has(manifest.id) ? [] : [this.add(manifest, path)],
    )
  }

  /** Adds a plugin at the end of the list. Replaces one with the same id. */
  add(manifest: PluginManifest, path: string): PluginRecord {
    const plugin: Plugin = { manifest, path, status: 'installed', installedAt: new Date().toISOString() }
    this.plugins.delete(manifest.id)
    this.plugins.set(manifest.id, plugin)
    return plugin
  }

  getPlugin(id: string): PluginRecord | undefined {
    return this.plugins.get(id)
  }

  listPlugins(): PluginRecord[] {
    return [...this.plugins.values()]
  }

  listExtensionPoints(): string[] {
    return [...this.contributions.keys()]
  }

  getExtensionPointContributions(point: string): Contribution[] {
    return this.contributions.get(point) ?? []
  }

  /** Activates a plugin. Calls during the activation wait for its result. */
  async activatePlugin(id: string): Promise<boolean> {
    const plugin = this.plugins.get(id)
    if (!plugin) {
      console.warn(`[Plugin] Plugin "${id}" not found`)
      return false
    }
    if (plugin.status === 'activated') return true
    plugin.start ??= this.start(plugin).finally(() => delete plugin.start)
    return plugin.start
  }

  async activateAll(): Promise<{ success: string[]; failed: string[] }> {
    const outcome: Record<'success' | 'failed', string[]> = { success: [], failed: [] }
    for (const { manifest, status } of this.listPlugins()) {
      if (status !== 'installed' && status !== 'deactivated') continue
      outcome[(await this.activatePlugin(manifest.id)) ? 'success' : 'failed'].push(manifest.id)
    }
    return outcome
  }

  deactivatePlugin(id: string): boolean {
    const plugin = this.plugins.get(id)
    if (plugin?.status !== 'activated') return false
    this.tools.get(id)?.close()
    try {
      endSubscriptions(plugin)
      plugin.status = 'deactivated'
      return true
    } catch (error) {
      Object.assign(plugin, { status: 'error', error: messageOf(error) })
      return false
    }
  }

  deactivateAll(): void {
    for (const id of this.plugins.keys()) this.deactivatePlugin(id)
  }

  /**
   * Uninstalls a plugin. Returns false if it doesn't exist. Throws if its folder can't be deleted, because it would
   * be loaded again at the next start.
   */
  async uninstallPlugin(id: string): Promise<boolean> {
    const plugin = this.plugins.get(id)
    if (!plugin) return false
    this.deactivatePlugin(id)
    await replaceFolder(plugin.path)
    this.tools.get(id)?.close()
    this.plugins.delete(id)
    return true
  }

  private async start(plugin: Plugin): Promise<boolean> {
    const { manifest } = plugin
    const tools = this.toolsOf(manifest.id)
    tools.open()
    try {
      const context = await withTimeout(
        activateCode(plugin, createPluginApi(manifest.id, tools)),
        startTimeoutMs,
      )
      if (context === TIMED_OUT) throw new Error('插件迟迟没有启动完，已停用')
      plugin.context = (context || undefined) as Plugin['context']
      this.addContributions(manifest, tools)
      Object.assign(plugin, { status: 'activated', error: undefined })
      return true
    } catch (error) {
      tools.close()
      Object.assign(plugin, { status: 'error', error: messageOf(error) })
      console.error(`[Plugin] Failed to activate "${manifest.id}":`, error)
      return false
    }
  }

  private toolsOf(id: string): PluginTools {
    const tools = this.tools.get(id) ?? new PluginTools(id, this.registry)
    this.tools.set(id, tools)
    return tools
  }

  private addContributions({ id, contributes }: PluginManifest, tools: PluginTools): void {
    if (!isRecord(contributes)) return
    for (const tool of listOf(contributes.tools)) {
      if (!isRecord(tool) || typeof tool.name !== 'string') continue
      tools.declare(tool.name, tool)
      this.contributions.get('agent:tools')?.push({ pluginId: id, value: tool })
    }
    for (const value of listOf(contributes.commands))
      this.contributions.get('agent:commands')?.push({ pluginId: id, value })
  }
}

function endSubscriptions(plugin: Plugin): void {
  for (const subscription of plugin.context ? plugin.context.subscriptions : []) {
    try {
      subscription.dispose()
    } catch {
      // dispose the others anyway
    }
  }
  delete plugin.context
}

/** Reads the plugins in a folder. Each has its own subfolder. */
async function readFolders(
  folder: string,
  scan: string,
): Promise<{ manifest: PluginManifest; path: string }[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch((error: unknown) => {
    console.error(`[Plugin] ${scan} error:`, error)
    return []
  })
  const found = entries.map(async (entry) => {
    const path = join(folder, entry.name)
    const manifest = entry.isDirectory() ? await readManifest(path).catch(warnOf(path)) : undefined
    return manifest ? [{ manifest, path }] : []
  })
  return (await Promise.all(found)).flat()
}

const warnOf = (path: string) => (error: unknown) =>
  void console.warn(`[Plugin] Failed to load plugin from ${path}:`, error)
