import { existsSync } from 'node:fs'
import { mkdir, readdir, realpath, stat } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import type { DialogRequest, FolderListing } from '../../../shared/hostApi/desktop'
import type { PartOf } from '../../../shared/hostApi/hostApi'
import type { Bridge } from '../../bridge/bridge'
import { withTimeout } from '../../base/processes/withTimeout'
import { documentsFolder, homeFolder } from '../../base/program/appFolders'
import type { ShellWindow } from '../../bridge/ShellWindow'
import type { DesktopShell, FileDialogOptions } from '../DesktopShell'

const longestDiskMs = 500

type Answer = string | number | null
type Question<Request = DialogRequest> = Request extends unknown ? Omit<Request, 'id'> : never

interface OpenDialog {
  window: ShellWindow | undefined
  request: DialogRequest
  settle(answer: Answer): void
}

/**
 * File dialogs and message boxes. They are drawn by the page that requests them or, if there is none, in the focused
 * window.
 */
export class Dialogs implements Pick<
  DesktopShell,
  'chooseFile' | 'chooseFolder' | 'chooseSavePath' | 'messageBox' | 'askForText'
> {
  private nextId = 1
  private readonly open = new Map<number, OpenDialog>()

  constructor(
    private readonly bridge: Bridge,
    private readonly focusedWindow: () => ShellWindow | undefined,
  ) {}

  /** The operations that the page calls to draw the dialogs. */
  readonly operations = {
    answerDialog: (id, answer) => this.open.get(id)?.settle(answer),
    getDialogs: () => {
      const own = [...this.open.values()].filter(({ window }) => window === this.bridge.callingWindow())
      return own.map(({ request }) => request)
    },
    listFolder,
    createFolder,
  } satisfies PartOf<'desktop'>

  chooseFile = (options: FileDialogOptions) => this.choosePath('file', '打开', options)
  chooseFolder = (options: FileDialogOptions) => this.choosePath('folder', '选择文件夹', options)
  chooseSavePath = (options: FileDialogOptions) => this.choosePath('save', '保存', options)

  messageBox = async (options: {
    text: string
    detail?: string
    buttons: string[]
  }): Promise<number | null> => {
    const answer = await this.ask({ kind: 'message', title: options.text, ...options })
    return typeof answer === 'number' ? answer : null
  }

  askForText = async (options: {
    text: string
    detail?: string
    initial: string
  }): Promise<string | null> => {
    const answer = await this.ask({ kind: 'text', title: options.text, ...options })
    return typeof answer === 'string' ? answer : null
  }

  private async choosePath(
    kind: 'file' | 'folder' | 'save',
    buttonLabel: string,
    options: FileDialogOptions,
  ): Promise<string | null> {
    const start = options.defaultPath ?? documentsFolder()
    const wanted = kind === 'folder' ? start : dirname(start)
    const startFolder = nearestFolder(isAbsolute(start) ? wanted : documentsFolder())
    const answer = await this.ask(
      {
        kind,
        title: options.title,
        message: options.message,
        buttonLabel: options.buttonLabel ?? buttonLabel,
        startFolder,
        fileName: kind === 'save' ? basename(start) : '',
        filters: options.filters ?? [],
        canCreate: options.canCreate ?? kind !== 'file',
      },
      options.signal,
    )
    return typeof answer === 'string' ? answer : null
  }

  private ask(question: Question, signal?: AbortSignal): Promise<Answer> {
    const caller = this.bridge.callingWindow()
    const window = caller && !caller.isClosed ? caller : this.focusedWindow()
    const id = this.nextId++
    const request: DialogRequest = { ...question, id }
    return new Promise((resolve) => {
      const settle = (answer: Answer) => {
        this.open.delete(id)
        stopListening?.()
        signal?.removeEventListener('abort', withdraw)
        resolve(answer)
      }
      const withdraw = () => {
        window?.send('desktop.onDialogWithdrawn', { id })
        settle(null)
      }
      const stopListening = window?.onClosed(() => settle(null))
      this.open.set(id, { window, request, settle })
      signal?.addEventListener('abort', withdraw)
      if (signal?.aborted || !window?.send('desktop.onDialog', request)) settle(null)
    })
  }
}

function nearestFolder(path: string): string {
  return existsSync(path) || dirname(path) === path ? path : nearestFolder(dirname(path))
}

/** Returns the disks to begin at. Windows has one for each letter. */
async function disks(): Promise<FolderListing['places']> {
  if (process.platform !== 'win32') return [{ name: '电脑', path: '/' }]
  const places = [...'CDEFGHIJKLMNOPQRSTUVWXYZ'].map((letter) => ({
    name: `磁盘 ${letter}`,
    path: `${letter}:\\`,
  }))
  const found = await Promise.all(places.map(({ path }) => withTimeout(hasDisk(path), longestDiskMs)))
  return places.filter((_, at) => found[at] === true)
}

const asked = new Map<string, Promise<boolean>>()

/** Asks a network disk that doesn't respond only once, because a question occupies a thread for up to a minute. */
function hasDisk(path: string): Promise<boolean> {
  const answer =
    asked.get(path) ??
    stat(path)
      .then(() => true)
      .catch(() => false)
      .finally(() => asked.delete(path))
  asked.set(path, answer)
  return answer
}

async function listFolder(path: string): Promise<FolderListing> {
  const folder = isAbsolute(path) ? resolve(path) : homeFolder()
  const parent = dirname(folder) === folder ? null : dirname(folder)
  const places = [
    { name: '主文件夹', path: homeFolder() },
    { name: '文档', path: documentsFolder() },
    ...(await disks()),
  ]
  try {
    const found = await readdir(folder, { withFileTypes: true })
    const entries = await Promise.all(
      found
        .filter((entry) => !entry.name.startsWith('.'))
        .map(async (entry) => {
          const path = join(folder, entry.name)
          const isFolder = entry.isDirectory() || (entry.isSymbolicLink() && (await leadsToFolder(path)))
          return { name: entry.name, path, isFolder }
        }),
    )
    const order = new Intl.Collator('zh-CN', { numeric: true })
    entries.sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || order.compare(a.name, b.name))
    return { path: folder, parent, entries, places }
  } catch (error) {
    return { path: folder, parent, entries: [], places, error: readingFailure(error) }
  }
}

async function leadsToFolder(link: string): Promise<boolean> {
  return readdir(await realpath(link).catch(() => link)).then(
    () => true,
    () => false,
  )
}

function readingFailure(error: unknown): string {
  const code = (error as NodeJS.ErrnoException).code
  if (code === 'EACCES' || code === 'EPERM') return '没有权限读取这个文件夹'
  return code === 'ENOENT' ? '文件夹不存在' : '无法读取这个文件夹'
}

async function createFolder(parent: string, name: string): Promise<{ path: string } | { error: string }> {
  const isPlain = name.trim() !== '' && basename(name) === name && name !== '.' && name !== '..'
  if (!isPlain || !isAbsolute(parent)) return { error: '请输入一个有效的文件夹名' }
  try {
    await mkdir(join(parent, name))
    return { path: join(parent, name) }
  } catch (error) {
    return {
      error: (error as NodeJS.ErrnoException).code === 'EEXIST' ? '已有同名的文件夹' : '无法创建文件夹',
    }
  }
}
