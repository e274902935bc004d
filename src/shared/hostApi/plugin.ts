import type { JsonRecord } from '../record'
import type { ResultWith, Failure } from '../result'

/** A plugin's manifest. The fields come from the plugin's author and are not validated. */
export type PluginManifest = JsonRecord & { id: string }

export type PluginStatus = 'installed' | 'activated' | 'deactivated' | 'error'

export interface PluginRecord {
  manifest: PluginManifest
  path: string
  status: PluginStatus
  installedAt: string
  /** Why the last activation or deactivation failed. */
  error?: string
}

/** A plugin in a list. The fields from its manifest are passed on unchanged. */
export interface PluginSummary extends Pick<PluginRecord, 'status' | 'error' | 'installedAt'> {
  id: string
  name: unknown
  version: unknown
  description: unknown
  author: unknown
  categories: unknown
  contributes: unknown
  activationEvents: unknown
  hasIcon: boolean
  /** The name in the package registry, from the plugin's `package.json`. */
  packageName?: unknown
  packageVersion?: unknown
}

export interface NpmPackageInfo {
  name: string
  version: string
  description: string
  publisher: string
  keywords: string[]
}

export interface Contribution {
  pluginId: string
  value: unknown
}

type Answer<Fields = unknown> = Promise<ResultWith<Fields>>
/** `isDeclined`: the user refused the installation. */
type InstallAnswer = Promise<{ success: true; plugin: PluginRecord } | (Failure & { isDeclined?: true })>

export interface PluginsApi {
  scan(): Answer<{ plugins: PluginRecord[] }>
  list(): Answer<{ plugins: PluginSummary[] }>
  get(id: string): Answer<{ plugin: PluginRecord }>
  getActive(): Answer<{ plugins: { id: string; name: unknown; version: unknown }[] }>
  activate(id: string): Answer
  deactivate(id: string): Promise<{ success: boolean }>
  activateAll(): Promise<{ ok: boolean; success: string[]; failed: string[] }>
  deactivateAll(): Answer
  /** Installs a plugin from a local folder. */
  install(folder: string): InstallAnswer
  installNpm(packageName: string, registry?: string): InstallAnswer
  searchNpm(query: string, registry?: string): Answer<{ results: NpmPackageInfo[] }>
  uninstall(id: string): Answer
  listExtensionPoints(): Promise<string[]>
  getExtensionPointContributions(point: string): Answer<{ contributions: Contribution[] }>
}
