import type { JsonRecord } from '../record'
import type { AnswerWith, Failure } from '../result'

/** What a plugin says of itself. Whoever wrote it may have put anything into the fields. */
export type PluginManifest = JsonRecord & { id: string }

export type PluginStatus = 'installed' | 'activated' | 'deactivated' | 'error'

export interface PluginRecord {
  manifest: PluginManifest
  path: string
  status: PluginStatus
  installedAt: string
  /** Why it last failed to start or to end. */
  error?: string
}

/** A plugin in a list. What comes from its manifest comes unchanged. */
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
  /** As which a registry knows it, from its `package.json`. */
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

type Answer<Fields = unknown> = Promise<AnswerWith<Fields>>
/** The user was asked, and said no. */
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
  /** From a folder on this machine. */
  install(folder: string): InstallAnswer
  installNpm(packageName: string, registry?: string): InstallAnswer
  searchNpm(query: string, registry?: string): Answer<{ results: NpmPackageInfo[] }>
  uninstall(id: string): Answer
  listExtensionPoints(): Promise<string[]>
  getExtensionPointContributions(point: string): Answer<{ contributions: Contribution[] }>
}
