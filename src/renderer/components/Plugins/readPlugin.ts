/*
 * Turns a plugin's manifest into a record with fixed fields and searches such records.
 * `readPlugin` fills in every text and list, so `matches` and the components can use them without
 * checking their types.
 */
import type { PluginStatus, PluginSummary } from '../../../shared/hostApi/plugin'
import { isRecord, listOf, textOf } from '../../../shared/record'

/** A plugin's data for the page. */
export interface ShownPlugin {
  id: string
  name: string
  version: string
  description: string
  author: string
  categories: string[]
  tools: { name: string; description: string }[]
  status: PluginStatus
  error?: string
  packageName: string
  /**
   * If this is empty, `Market` treats the plugin as current.
   */
  packageVersion: string
}

/** Reads a plugin's manifest. It may contain anything, so values of the wrong type are left out. */
export function readPlugin({ id, status, error, ...manifest }: PluginSummary): ShownPlugin {
  const { name, version, description, author, categories, contributes, packageName, packageVersion } =
    manifest
  // Both checks are needed: `contributes` may be missing, and the list may hold entries such as
  // null, whose `name` can't be read. `[null, { name: 'draw' }]` gives one tool.
  const tools = listOf(isRecord(contributes) ? contributes.tools : undefined).filter(isRecord)
  // The id takes the place of a missing or empty name, so a row has a title.
  return {
    id,
    name: textOf(name) || id,
    version: textOf(version),
    description: textOf(description),
    author: textOf(isRecord(author) ? author.name : author),
    categories: listOf(categories).map(textOf).filter(Boolean),
    tools: tools.map((tool) => ({ name: textOf(tool.name), description: textOf(tool.description) })),
    status,
    error,
    packageName: textOf(packageName),
    packageVersion: textOf(packageVersion),
  }
}

/**
 * Looks in these four texts only, not in categories or tools. The caller has to trim the query.
 */
export function matches({ id, name, description, author }: ShownPlugin, query: string): boolean {
  return [id, name, description, author].some((text) => text.toLowerCase().includes(query.toLowerCase()))
}
