import { messageOf } from '../../../../shared/result'
import { fileExtensionOf, fileNameOf } from '../../../fileTypes/fileTypes'
import { showToast } from '../../controls/overlays/Toast'
import { pathIn } from '../../../fileTypes/paths'
import { folderPath } from '../folder/useFolder'
import { showBottomTab, showSidebarView } from '../layout/useLayout'
import { showPickList } from '../layout/pickList'
import { saveSilently, saveTab } from '../tabs/saveTab'
import { activeTab } from '../tabs/useTabs'
import {
  activeTerminal,
  createTerminal,
  screenOf,
  setActiveTerminal,
  useTerminals,
  writeOnScreen,
} from './terminals'

/** The commands that run a file, by its extension. */
const RUN_COMMAND_BY_EXTENSION = new Map([
  ['js', 'node'],
  ['mjs', 'node'],
  ['cjs', 'node'],
  ['py', 'python3'],
  ['sh', 'bash'],
  ['bash', 'bash'],
  ['zsh', 'zsh'],
  ['rb', 'ruby'],
  ['php', 'php'],
  ['go', 'go run'],
  ['ts', 'npx tsx'],
])

/** Returns the command for a file, such as "node"; undefined if the file can't be run. */
export const programFor = (path: string) => RUN_COMMAND_BY_EXTENSION.get(fileExtensionOf(fileNameOf(path)))

/** Runs a command in a terminal of the open folder, so that the user can see and control it. */
export async function runInFolder(command: string): Promise<void> {
  const folder = folderPath()
  if (!folder) return
  showBottomTab('terminal')
  await saveSilently() // runs the latest changes
  const terminal = (await freeTerminal(folder)) ?? (await createTerminal())
  setActiveTerminal(terminal.id)
  if (terminal.ptyId === undefined) return runWithoutShell(terminal.id, folder, command)
  await hostApi.pty.write(terminal.ptyId, `${command}\r`)
}

/**
 * Returns a terminal that is ready for a command, preferably the active one. Skips those whose shell is busy,
 * in another folder or has a partly typed line.
 */
async function freeTerminal(folder: string) {
  const { terminals } = useTerminals.getState()
  const active = activeTerminal()
  for (const terminal of [active, ...terminals.filter((other) => other !== active)]) {
    if (terminal?.ptyId === undefined || screenOf(terminal.id)?.isLineBegun) continue
    if (await hostApi.pty.isReadyIn(terminal.ptyId, folder)) return terminal
  }
  return undefined
}

/** Runs a command without a shell, if none could be started. */
async function runWithoutShell(terminalId: string, folder: string, command: string): Promise<void> {
  const print = (text: string) => writeOnScreen(terminalId, text)
  print(`> ${command}`)
  print(`[在 ${folder} 中运行]`)
  try {
    const { stdout, stderr, exitCode } = await hostApi.run.execute(folder, command)
    for (const output of [stdout, stderr]) if (output) print(output)
    print(`进程已退出，退出码: ${exitCode}`)
  } catch (error) {
    print(`运行失败: ${messageOf(error)}`)
  }
}

/** Runs a script from the folder's package.json. If there are several, the user picks one. */
export async function runPackageTask(): Promise<void> {
  const folder = folderPath()
  if (!folder) return showToast('请先打开一个文件夹')
  const names = await scriptsOf(folder)
  const [only] = names
  if (only === undefined) return showToast('未找到可运行的任务（package.json 中没有 scripts）')
  if (names.length === 1) return runScript(only)
  showPickList(
    names.map((name) => ({
      id: `task.${name}`,
      label: name,
      category: '任务',
      run: () => runScript(name),
    })),
  )
}

async function scriptsOf(folder: string): Promise<string[]> {
  const read = await hostApi.workspace.readFile(pathIn(folder, 'package.json'))
  try {
    const { scripts } = JSON.parse('content' in read ? read.content : '{}') as { scripts?: object }
    return Object.keys(scripts ?? {})
  } catch {
    return [] // invalid JSON
  }
}

/** After "--", npm doesn't read a name that starts with "-" as an option. */
const runScript = (name: string) => runWith(name.startsWith('-') ? 'npm run --' : 'npm run', name)

/** Saves and runs the file of the active tab. */
export async function runCurrentFile(): Promise<void> {
  const { id, name = '', path, isModified } = activeTab() ?? {}
  if (!id || !path) return showToast('⚠️ 当前没有打开的文件')
  const program = programFor(path)
  if (!program) {
    const extension = fileExtensionOf(name)
    showToast(`⚠️ 暂不支持直接运行 ${extension ? `.${extension}` : name} 文件，请在运行面板中配置`)
    return showSidebarView('run')
  }
  if (!isModified || (await saveTab(id))) await runWith(program, path)
}

/** Runs a program with a file or script name, quoted for the shell. */
async function runWith(program: string, name: string): Promise<void> {
  const quoted = await hostApi.run.quote(name)
  if (quoted === null) return showToast(`⚠️ 名称中有终端不能安全传递的字符: ${name}`)
  await runInFolder(`${program} ${quoted}`)
}
