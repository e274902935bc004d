import { constants } from 'node:fs'
import { access, chmod, mkdir, mkdtemp, rmdir, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { isTextRecord } from '../../../shared/record'
import { ownOutputFolder, userDataFolder } from '../../base/program/appFolders'
import { readJson, writeJson } from '../../base/files/jsonFile'
import type { DesktopShell } from '../../desktop/DesktopShell'
import { staysIn } from './ownNotes'
import { outputFolderName } from './skippedFolders'

export function outputFolderOf(workspace: string): string {
  return join(workspace, outputFolderName)
}

/**
 * Returns the folder in which a task's commands may write finished files. A downloaded project may have a link in its
 * place; then it is the program's own output folder, because the commands could otherwise use the link's target.
 */
export function outputFolderForCommands(outputDir: string): string {
  return staysIn(dirname(outputDir), basename(outputDir)) ? outputDir : ownOutputFolder()
}

interface OutputDir {
  dir: string
  /** Both are true if another folder is used than the requested one. */
  fallback: boolean
  fallbackUsed: boolean
  /** Tells the user why the requested folder isn't used. */
  reason?: string
}

export type ResolveOutputDir = (
  context: { outputDir?: string; workspacePath?: string },
  options: { fallbackDir: string; taskId?: string; useTaskSubDir?: boolean },
) => Promise<OutputDir>

const questionMs = 60_000

/** Creates a function that finds a writable folder for a task's files. It never rejects. */
export function createOutputDirResolver(shell: Pick<DesktopShell, 'chooseFolder'>): ResolveOutputDir {
  const grants = new Grants(join(userDataFolder(), 'output-dir-grants.json'))
  const questions = new Map<string, Promise<string | null>>()

  return async (context, { fallbackDir, taskId, useTaskSubDir }) => {
    const task = taskFolderName(taskId)
    const fallback = task ? join(fallbackDir, task) : fallbackDir
    const base = context.outputDir || context.workspacePath
    if (!base) return { dir: fallback, fallback: false, fallbackUsed: true }

    const subfolders = useTaskSubDir && task ? [task] : []
    const wanted = join(base, ...subfolders)
    const [folder, name] = context.outputDir ? [dirname(base), basename(base)] : [base, '']
    if (!staysIn(folder, name, ...subfolders)) {
      const reason = `输出目录 ${wanted} 是指向别处的链接，文件存到了默认输出目录`
      return { dir: join(ownOutputFolder(), ...subfolders), fallback: true, fallbackUsed: true, reason }
    }
    if ((await isUsable(wanted)) || (await makeWritable(wanted)))
      return { dir: wanted, fallback: false, fallbackUsed: false }

    const instead = (dir: string, reason: string) => ({ dir, fallback: true, fallbackUsed: true, reason })
    const refused = `输出目录 ${wanted} 无写权限`
    const granted = await grants.get(base)
    if (granted && (await isUsable(granted)))
      return instead(granted, `${refused}，已使用您之前授权的目录：${granted}`)
    if (granted) await grants.forget(base)

    if (!questions.has(base)) questions.set(base, askForFolder(shell, wanted))
    const chosen = await questions.get(base)
    if (chosen && (await isUsable(chosen))) {
      await grants.remember(base, chosen)
      return instead(chosen, `${refused}，已使用您选择的目录：${chosen}（已记住，后续任务自动复用）`)
    }
    return instead(fallback, `输出目录 ${wanted} 不可用或无写权限，已回退到默认输出目录`)
  }
}

/** Makes a task id safe as a folder name: it comes from outside and could contain "../". */
function taskFolderName(taskId: string | undefined): string | undefined {
  const name = taskId?.replace(/[^A-Za-z0-9._-]/g, '_')
  return name && name !== '.' && name !== '..' ? name : undefined
}

async function askForFolder(
  shell: Pick<DesktopShell, 'chooseFolder'>,
  wanted: string,
): Promise<string | null> {
  const message = [
    '无法写入目录：',
    wanted,
    '',
    '请选择一个有写权限的文件夹作为本次任务的输出目录；',
    '取消则自动回退到默认输出目录。',
    '（您选择的目录会被记住，后续任务自动复用）',
  ]
  try {
    return await shell.chooseFolder({
      title: '输出目录无写权限',
      buttonLabel: '使用此目录',
      message: message.join('\n'),
      defaultPath: wanted,
      canCreate: true,
      signal: AbortSignal.timeout(questionMs),
    })
  } catch {
    return null // no dialog could be shown: use the default folder
  }
}

async function isUsable(folder: string): Promise<boolean> {
  try {
    await mkdir(folder, { recursive: true })
    await access(folder, constants.W_OK)
    // On Windows, `access` doesn't check permissions, so try to create a folder.
    if (process.platform === 'win32') await rmdir(await mkdtemp(join(folder, '.quorvel-')))
    return true
  } catch {
    return false
  }
}

/** Adds the missing write permission to a folder that the user owns. */
async function makeWritable(folder: string): Promise<boolean> {
  if (process.platform === 'win32') return false
  try {
    const found = await stat(folder)
    if (!found.isDirectory() || found.uid !== process.getuid?.()) return false
    await chmod(folder, found.mode | constants.S_IWUSR)
    return await isUsable(folder)
  } catch {
    return false
  }
}

/** The folders that the user chose as replacements, stored by the folder that couldn't be written to. */
class Grants {
  constructor(private readonly file: string) {}

  async get(base: string): Promise<string | undefined> {
    return new Map(await this.entries()).get(base)
  }

  async remember(base: string, folder: string): Promise<void> {
    await this.write(new Map(await this.entries()).set(base, folder))
  }

  async forget(base: string): Promise<void> {
    await this.write((await this.entries()).filter(([key]) => key !== base))
  }

  private async entries(): Promise<[string, string][]> {
    return Object.entries((await readJson(this.file, isTextRecord)) ?? {})
  }

  private async write(entries: Iterable<[string, string]>): Promise<void> {
    await writeJson(this.file, Object.fromEntries(entries)).catch(() => {}) // the user is asked again next time
  }
}
