/*
 * Answers the window's requests about extensions: gallery searches, installs, removals and the
 * reading of installed ones. An install downloads the package into a hidden work folder, unpacks
 * it there, checks its manifest and only then puts it in place. What is installed is known from
 * the folders on disk, which are read again for each question, so no list has to be kept in step.
 */
import { createWriteStream } from 'node:fs'
import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'
import { KeyedQueue } from '../../../shared/KeyedQueue'
import { resultWith, operationResult } from '../../../shared/result'
import { replaceFolder } from '../../base/files/replaceFolder'
import type { Bridge } from '../../bridge/bridge'
import { fetchFromGallery, Gallery } from './gallery'
import { readPicture } from './fileIcons'
import { readManifest, type Manifest } from './manifest'

const largestPackage = 300_000_000
const downloadMs = 600_000
/** An id that matches is also safe as a folder name. */
const idPattern = /^[a-z\d][\w-]*\.[a-z\d][\w.-]*$/i

interface Installed extends Manifest {
  folder: string
}

/** Registers `extension.*`. Each extension has its own folder. None of their code is ever run. */
export function registerExtensionOperations(bridge: Bridge, extensionsFolder: string): void {
  const queue = new KeyedQueue()
  const gallery = new Gallery(join(extensionsFolder, '.gallery'))

  // A missing extensions folder counts as empty. Names with a leading dot, such as the stored
  // address and work folders, are passed over, as are folders without a manifest.
  const installed = async (): Promise<Installed[]> => {
    const names = await readdir(extensionsFolder).catch(() => [])
    const folders = names.filter((name) => !name.startsWith('.')).map((name) => join(extensionsFolder, name))
    const found = await Promise.all(
      folders.map(async (folder) => {
        const manifest = await readManifest(folder)
        return manifest && { ...manifest, folder }
      }),
    )
    return found.filter((extension) => extension !== undefined)
  }

  const findInstalled = async (id: string) =>
    (await installed()).find(({ extension }) => extension.id.toLowerCase() === id.toLowerCase())

  const install = async (id: string): Promise<string> => {
    // An id starts with a letter or digit, so it can't collide with the hidden names.
    if (!idPattern.test(id)) throw new Error(`这不是扩展的标识：${id}`)
    await mkdir(extensionsFolder, { recursive: true })
    // Work happens inside extensionsFolder, so the files are already on the same disk as their
    // final place, and the dot hides them from installed.
    const work = await mkdtemp(join(extensionsFolder, '.new-'))
    try {
      const archive = join(work, 'package.vsix')
      await download(await gallery.assetAddress(id, 'package'), archive)
      // Loads the zip library with the first install, not at startup.
      const { unpackExtension } = await import('./unpackExtension')
      const folder = await unpackExtension(archive, join(work, 'unpacked'))
      const manifest = await readManifest(folder)
      // One comparison covers both failures, since a missing manifest gives undefined. A package
      // of a.bar offered as a.foo ends here.
      if (manifest?.extension.id.toLowerCase() !== id.toLowerCase())
        throw new Error(manifest ? `包里是另一个扩展：${manifest.extension.id}` : '包里没有扩展')
      // The lower-case name makes a second install replace the first, however the id is spelled.
      await replaceFolder(join(extensionsFolder, id.toLowerCase()), folder)
      return manifest.extension.id
    } finally {
      await rm(work, { recursive: true, force: true }).catch(() => {}) // if this fails, the folder is hidden
    }
  }

  const uninstall = async (id: string): Promise<void> => {
    const found = await findInstalled(id)
    if (!found) throw new Error(`扩展 "${id}" 的安装目录未找到，请确认扩展已安装`)
    await replaceFolder(found.folder)
  }

  bridge.handle('extension', {
    getGallery: () => gallery.place(),
    setGallery: (address) => operationResult(() => gallery.choose(address)),
    search: (query, page, pageSize) => resultWith(() => gallery.search(query, page, pageSize)),
    find: (id) => resultWith(async () => ({ extension: (await gallery.find(id)) ?? null })),
    readText: (id, kind) =>
      resultWith(async () => {
        const address = await gallery.assetAddress(id, kind)
        return { text: address ? await (await fetchFromGallery(address)).text() : '' }
      }),
    // Installing and uninstalling use the same lower-case key, so Lin.Tea and lin.tea share a
    // queue.
    install: (id) => resultWith(async () => ({ id: await queue.run(id.toLowerCase(), () => install(id)) })),
    uninstall: (id) => operationResult(() => queue.run(id.toLowerCase(), () => uninstall(id))),
    // The theme is read just to learn whether it has pictures; without them hasFileIcons is left
    // out.
    listInstalled: async () =>
      Promise.all(
        (await installed()).map(async ({ extension, readFileIcons }) =>
          (await readFileIcons()) ? { ...extension, hasFileIcons: true } : extension,
        ),
      ),
    getFileIcons: async (id) => (await findInstalled(id))?.readFileIcons() ?? null,
    readPicture: async (id, path) => {
      const found = await findInstalled(id)
      return found ? readPicture(found.folder, path) : null
    },
    getMenuContributions: async (menuId) => (await installed()).flatMap(({ menuItems }) => menuItems(menuId)),
  })
}

async function download(address: string, path: string): Promise<void> {
  // This signal replaces the shorter limit of fetchFromGallery and covers redirects and body
  // together.
  const { body } = await fetchFromGallery(address, { signal: AbortSignal.timeout(downloadMs) })
  if (!body) throw new Error('扩展市场没有给出扩展包')
  let size = 0
  // Counts the bytes as they arrive rather than relying on a stated length. The error makes
  // pipeline close both ends, and install then removes the partial file.
  const limited = async function* (pieces: AsyncIterable<Uint8Array>) {
    for await (const piece of pieces) {
      size += piece.length
      if (size > largestPackage) throw new Error('扩展包过大')
      yield piece
    }
  }
  await pipeline(Readable.fromWeb(body as ReadableStream<Uint8Array>), limited, createWriteStream(path))
}
