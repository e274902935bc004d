import { mkdirSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Contribution, PluginManifest, PluginRecord } from '../../shared/hostApi/plugin'
import { isRecord, listOf } from '../../shared/record'
import { messageOf } from '../../shared/result'
import { TIMED_OUT, withTimeout } from '../base/processes/withTimeout'
import type { ToolRegistry } from '../tools/registry/ToolRegistry'
import { beginCode, hasBrokenProgram } from './beginCode'
import { createPluginApi, type Disposable } from './createPluginApi'
import { replaceFolder } from '../base/files/replaceFolder'
import { PluginTools } from './PluginTools'
import { readManifest } from './readManifest'

interface Plugin extends PluginRecord {
  /** What its `activate` returned: the subscriptions in it end with the plugin. */
  context?: { subscriptions: Disposable[] }
  /** While it starts. */
  start?: Promise<boolean>
}

/** The next plugins wait for it. */
const startMs = 15_000

/** Knows every plugin, starts and ends it. A plugin's code runs in this process, with all of its rights. */
export class PluginManager {
  private readonly plugins = new Map<string, Plugin>()
  /** By plugin; they outlast its record when it is installed anew. */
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

  /** Takes in what lies in the user's own folder. */
  async scanPlugins(): Promise<PluginRecord[]> {
    const found = await readFolders(this.folder, 'scanPlugins')
    return found.map(({ manifest, path }) => {
      const known = this.plugins.get(manifest.id)
      if (known) return Object.assign(known, { manifest, path })
      const plugin = this.add(manifest, path)
      if (!hasBrokenProgram(path)) return plugin
      return Object.assign(plugin, { status: 'error', error: '上次启动它时程序中断了，所以没有自动启动' })
    })
  }

  /** The same for the plugins that come with the program; the user's own go before them. */
  async scanDirectory(folder: string): Promise<PluginRecord[]> {
    const found = await readFolders(folder, 'scanDirectory')
    return found.flatMap(({ manifest, path }) =>
      this.plugins.has(manifest.id) ? [] : [this.add(manifest, path)],
    )
  }

  /** One of the same id gives way, and the new one is listed last. */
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

  /** Who asks while it starts waits for the same start. */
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

  /** False when there is no such plugin. One whose folder can't be deleted would be back after the next start: it stays. */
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
      const context = await withTimeout(beginCode(plugin, createPluginApi(manifest.id, tools)), startMs)
      if (context === TIMED_OUT) throw new Error('插件迟迟没有启动完，已停用')
      plugin.context = (context || undefined) as Plugin['context']
      this.takeContributions(manifest, tools)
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

  private takeContributions({ id, contributes }: PluginManifest, tools: PluginTools): void {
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
      // the others end all the same
    }
  }
  delete plugin.context
}

/** The plugins in a folder, one to a sub-folder. */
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
