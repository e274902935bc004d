import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { PluginManifest, PluginRecord } from '../../shared/hostApi/plugin'
import { isRecord } from '../../shared/record'
import { messageOf } from '../../shared/result'
import { KeyedQueue } from '../../shared/KeyedQueue'
import { copyPlugin } from './packages/copyPlugin'
import { installDependencies } from './packages/installDependencies'
import { publicationOf, registryAddress } from './packages/registry'
import { replaceFolder } from '../base/files/replaceFolder'
import { NpmFailure } from './packages/runNpm'
import { unpackPackage } from './packages/unpackPackage'
import type { PluginManager } from './PluginManager'
import { readInstallable } from './readManifest'

/** Information about a plugin, shown to the user before the installation. */
export interface Candidate {
  name: string
  version: string
  publisher: string
  /** The path of a folder or the URL of a registry. */
  from: string
  /** The name of the installed plugin with the same id, which will be replaced. */
  replaces?: string
}

/**
 * Installs plugins into the manager's folder. Each is prepared in a temporary folder and moved once it is complete.
 */
export class PluginInstaller {
  private readonly queue = new KeyedQueue()

  constructor(
    private readonly manager: PluginManager,
    private readonly confirm: (candidate: Candidate) => Promise<boolean>,
  ) {}

  /** Installs a plugin from a folder. Returns undefined if the user declines. */
  installPlugin(source: string): Promise<PluginRecord | undefined> {
    return this.withTempFolder(async (work) => {
      const manifest = await readInstallable(source, '无效的插件: 缺少 plugin.json')
      if (!(await this.confirm({ ...readCandidate(manifest, source), replaces: this.replacedBy(manifest) })))
        return undefined
      const copy = join(work, 'extracted', 'package') // nested deeper than `scanPlugins` searches
      await copyPlugin(source, copy)
      await installDependencies(copy)
      return this.moveToPlugins(manifest, copy)
    })
  }

  /** Installs a plugin from an npm registry. Returns undefined if the user declines. */
  async installFromNpm(packageName: string, registry?: string): Promise<PluginRecord | undefined> {
    try {
      return await this.withTempFolder(async (work) => {
        const from = await registryAddress(registry)
        const folder = await unpackPackage(packageName, from, work)
        const missingText = `"${packageName}" 不是有效的 Quorvel 插件（缺少 plugin.json）`
        const manifest = await readInstallable(folder, missingText)
        const candidate = {
          ...(await publicationOf(packageName, from)),
          from,
          replaces: this.replacedBy(manifest),
        }
        if (!(await this.confirm(candidate))) return undefined
        await installDependencies(folder, from)
        return this.moveToPlugins(manifest, folder)
      })
    } catch (error) {
      throw error instanceof NpmFailure
        ? error
        : new Error(`npm 安装失败: ${messageOf(error)}`, { cause: error })
    }
  }

  private replacedBy({ id }: PluginManifest): string | undefined {
    const installed = this.manager.getPlugin(id)?.manifest
    return installed && `${textOr(installed.name, id)} ${textOr(installed.version, '')}`.trim()
  }

  private async moveToPlugins(manifest: PluginManifest, folder: string): Promise<PluginRecord> {
    const target = join(this.manager.folder, manifest.id)
    await replaceFolder(target, folder)
    return this.manager.add(manifest, target)
  }

  /** Runs an installation in the temporary folder, one at a time. */
  private withTempFolder<Answer>(action: (folder: string) => Promise<Answer>): Promise<Answer> {
    const folder = join(this.manager.folder, '.npm-install-tmp')
    return this.queue.run('install', async () => {
      await rm(folder, { recursive: true, force: true })
      await mkdir(folder)
      try {
        return await action(folder)
      } finally {
        await rm(folder, { recursive: true, force: true }).catch(() => {}) // deleted before the next installation
      }
    })
  }
}

const textOr = (value: unknown, fallback: string) => (typeof value === 'string' && value ? value : fallback)

function readCandidate({ id, name, version, author }: PluginManifest, from: string): Candidate {
  const person = isRecord(author) ? author.name : author
  return { name: textOr(name, id), version: textOr(version, '未知'), publisher: textOr(person, '未知'), from }
}
