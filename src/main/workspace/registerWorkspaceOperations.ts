import { existsSync, unwatchFile, watchFile } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { FileChange } from '../../shared/hostApi/workspace'
import { resultWith, failure, operationResult } from '../../shared/result'
import type { PartOf } from '../../shared/hostApi/hostApi'
import type { WorkspaceApi } from '../../shared/hostApi/workspace'
import { ignoreMissing } from '../base/files/fileEntry'
import type { Bridge } from '../bridge/bridge'
import type { ShellWindow } from '../bridge/ShellWindow'
import type { DesktopShell } from '../desktop/DesktopShell'
import { copyTogether } from './files/copyTogether'
import { copyInto, createEmptyFile, createFolder, deleteEntry, moveInto } from './files/entryActions'
import { readFileTree } from './files/readFileTree'
import { readFolder } from './files/readFolder'
import { notePath, writeNote } from './folders/ownNotes'
import { absolutePath, pathOfNewEntry } from './folders/pathRules'
import { readText } from './files/readText'
import { textVersion } from './files/textVersion'
import { ChangedMeanwhile, saveText } from './history/saveText'
import type { WithFolderGrantRetry } from './folders/folderGrant'
import { reportsChangesOf, watchFolder } from './watch/watchFolder'
import { WindowWatches } from './watch/WindowWatches'
import type { RecentWorkspaces } from './folders/RecentWorkspaces'
import { FolderSearch } from './search/FolderSearch'
import { FileNames } from './search/names/FileNames'
import { replaceAllFiles, replaceInFile } from './search/replaceInFiles'
import { ReplacedTexts } from './search/ReplacedTexts'
import { searchFiles } from './search/searchFiles'

interface Services {
  shell: DesktopShell
  workspaces: RecentWorkspaces
  withFolderGrantRetry: WithFolderGrantRetry
  openEditorWindow: WorkspaceApi['openEditorWindow']
}

/** Registers `workspace.*`. Returns a function that stops the search threads. */
export function registerWorkspaceOperations(bridge: Bridge, services: Services): () => void {
  const search = new FolderSearch()
  const names = new FileNames()
  bridge.handle('workspace', {
    ...folders(services),
    ...files(services),
    ...searching(bridge, search, names),
    ...watching(bridge),
    openEditorWindow: services.openEditorWindow,
  })
  return () => {
    search.close()
    names.close()
  }
}

function folders({ shell, workspaces }: Services) {
  return {
    openFolder: () => workspaces.openFolder(),
    chooseFolder: () => workspaces.chooseFolder(),
    getRecent: () => workspaces.getRecent(),
    addRecent: (path, name) => workspaces.rememberWorkspace({ path, name }),
    removeRecent: (path) => workspaces.remove(path),
    clearRecent: () => workspaces.clear(),
    readDir: (folder) => readFileTree(folder),
    listFolder: async (folder, withHidden) => {
      const read = await resultWith(() => readFolder(absolutePath(folder), withHidden))
      return read.success ? { folders: read.folders, files: read.files } : { error: read.error }
    },
    reveal: (path) => operationResult(() => shell.revealPath(absolutePath(path))),
    openFile: (path) => operationResult(() => shell.openPath(absolutePath(path))),
  } satisfies PartOf<'workspace'>
}

/** The folder in a workspace for the program's own files, which move with the project. */
const notes = '.rezazevar'

function files({ workspaces, withFolderGrantRetry }: Services) {
  return {
    readFile: async (path, encoding) => {
      try {
        const read = () => readText(absolutePath(path), encoding)
        const file = await withFolderGrantRetry('读取文件时需要访问该文件夹', path, read)
        return { ...file, version: textVersion(file.content) }
      } catch (error) {
        return { error: failure(error).error }
      }
    },
    writeFile: async (path, content, replaces, encodings) => {
      try {
        const file = absolutePath(path)
        const save = () => saveText(file, content, replaces, encodings)
        return {
          success: true,
          version: await withFolderGrantRetry('写入文件时需要访问该文件夹', file, save),
        }
      } catch (error) {
        return { ...failure(error), found: error instanceof ChangedMeanwhile ? error.found : undefined }
      }
    },
    readNote: async (folder, name) => {
      const path = notePath(absolutePath(folder), notes, basename(name))
      const read = () => readText(path).catch(ignoreMissing)
      return (await withFolderGrantRetry('读取文件时需要访问该文件夹', path, read))?.content ?? ''
    },
    writeNote: (folder, name, text) =>
      operationResult(() => {
        const write = () => writeNote(absolutePath(folder), [notes, basename(name)], Buffer.from(text))
        return withFolderGrantRetry('写入文件时需要访问该文件夹', join(folder, notes, name), write)
      }),
    createFile: (folder, name) =>
      resultWith(async () => {
        const path = pathOfNewEntry(folder, name)
        await withFolderGrantRetry('创建文件时需要访问该文件夹', path, () => createEmptyFile(path))
        return { path }
      }),
    createDir: (parent, name) =>
      resultWith(async () => {
        const path = pathOfNewEntry(parent, name)
        await stat(absolutePath(parent))
        if (await createFolder(path)) await workspaces.rememberNewFolder(path)
        return { path }
      }),
    copyFile: (source, folder, keepsBoth) =>
      resultWith(async () => {
        const from = absolutePath(source)
        const reason = '复制文件到该文件夹时需要访问权限'
        const to = join(absolutePath(folder), basename(from))
        const path = await withFolderGrantRetry(reason, to, () => copyInto(from, folder, keepsBoth))
        return { path }
      }),
    copyTogether: (sources, folder) =>
      resultWith(() => copyTogether(sources.map(absolutePath), absolutePath(folder))),
    moveFile: (source, folder, keepsBoth) =>
      resultWith(() => moveInto(absolutePath(source), folder, keepsBoth)),
    delete: (path, recursive) => operationResult(() => deleteEntry(path, recursive)),
  } satisfies PartOf<'workspace'>
}

function searching(bridge: Bridge, search: FolderSearch, names: FileNames) {
  const newest = new Map<ShellWindow | undefined, AbortController>()
  const replaced = new WeakMap<ShellWindow, ReplacedTexts>()
  const nextReplaced = () => {
    const texts = new ReplacedTexts()
    replaced.set(bridge.callingWindow()!, texts)
    return texts
  }
  return {
    searchFiles: async (root, options) => {
      if (options.files) return searchFiles(search, absolutePath(root), options)
      const window = bridge.callingWindow()
      newest.get(window)?.abort()
      const own = new AbortController()
      newest.set(window, own)
      try {
        return await searchFiles(search, absolutePath(root), options, own.signal)
      } catch (error) {
        if (own.signal.aborted) return { hits: [] }
        throw error
      } finally {
        if (newest.get(window) === own) newest.delete(window)
      }
    },
    findFiles: (folder, query, withHidden) => names.find(absolutePath(folder), query, withHidden),
    replaceInFile: (path, options) =>
      resultWith(() => replaceInFile(absolutePath(path), options, nextReplaced())),
    replaceAllFiles: (root, paths, options) =>
      resultWith(() => replaceAllFiles(absolutePath(root), paths, options, nextReplaced())),
    undoReplace: async () =>
      (await replaced.get(bridge.callingWindow()!)?.restore()) ?? { restoredCount: 0, errorCount: 0 },
  } satisfies PartOf<'workspace'>
}

const pollMs = 1000

function watching(bridge: Bridge) {
  const watches = new WindowWatches()
  const followed = new WindowWatches()
  return {
    followFile: (path, watchedFolder) => {
      const window = bridge.callingWindow()
      const file = absolutePath(path)
      if (!window || window.isClosed) return
      if (watchedFolder && reportsChangesOf(absolutePath(watchedFolder), file)) return
      followed.start(window, path, () => {
        const notify = () => bridge.send(window, 'workspace', 'onFollowedChanged', path)
        // Polls the file, because other watches end when a build deletes and creates its folder again.
        watchFile(file, { interval: pollMs, persistent: false }, notify)
        return () => unwatchFile(file, notify)
      })
    },
    unfollowFile: (path) => {
      const window = bridge.callingWindow()
      if (window) followed.stop(window, path)
    },
    watch: (folder) => {
      const window = bridge.callingWindow()
      if (!window || window.isClosed) return false
      const onChanges = (changes: Omit<FileChange, 'workspacePath'>[]) =>
        bridge.send(
          window,
          'workspace',
          'onFileChanged',
          ...changes.map((change) => ({ workspacePath: folder, ...change })),
        )
      // The system doesn't report that a folder was deleted while a process still runs in it.
      if (!existsSync(absolutePath(folder))) watches.stop(window, folder)
      try {
        watches.start(window, folder, (onEnd) => watchFolder(absolutePath(folder), { onChanges, onEnd }))
        return true
      } catch {
        return false
      }
    },
    unwatch: (folder) => {
      const window = bridge.callingWindow()
      if (window) watches.stop(window, folder)
      return true
    },
  } satisfies PartOf<'workspace'>
}
