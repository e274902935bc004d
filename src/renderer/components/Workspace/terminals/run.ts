import { messageOf } from '../../../../shared/result'
import { fileExtensionOf, fileNameOf } from '../../../fileTypes/fileTypes'
import { showToast } from '../../controls/overlays/Toast'
import { pathIn } from '../../../fileTypes/paths'
import { folderPath } from '../folder/useFolder'
import { showBottomTab, showSidebarView } from '../layout/useLayout'
import { pickFrom } from '../layout/pickFrom'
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

/** What reads a file of this extension. */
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

/** Such as "node"; undefined for a file that isn't run. */
export const programFor = (path: string) => RUN_COMMAND_BY_EXTENSION.get(fileExtensionOf(fileNameOf(path)))

/** Types a line into a terminal of the folder, where the user follows it, answers it and ends it. */
export async function runInFolder(command: string): Promise<void> {
  const folder = folderPath()
  if (!folder) return
  showBottomTab('terminal')
  await saveSilently() // what was just typed is to run
  const terminal = (await freeTerminal(folder)) ?? (await createTerminal())
  setActiveTerminal(terminal.id)
  if (terminal.ptyId === undefined) return runUnseen(terminal.id, folder, command)
  await hostApi.pty.write(terminal.ptyId, `${command}\r`)
}

/** The active one if it will do, or another: its shell may be busy or elsewhere, or a line is being typed there. */
async function freeTerminal(folder: string) {
  const { terminals } = useTerminals.getState()
  const active = activeTerminal()
  for (const terminal of [active, ...terminals.filter((other) => other !== active)]) {
    if (terminal?.ptyId === undefined || screenOf(terminal.id)?.isLineBegun) continue
    if (await hostApi.pty.isReadyIn(terminal.ptyId, folder)) return terminal
  }
  return undefined
}

/** Where no shell can be had, a command still runs to its end. */
async function runUnseen(terminalId: string, folder: string, command: string): Promise<void> {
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

/** A script of the folder's package.json: the only one, or the one that the user picks. */
export async function runPackageTask(): Promise<void> {
  const folder = folderPath()
  if (!folder) return showToast('请先打开一个文件夹')
  const names = await scriptsOf(folder)
  const [only] = names
  if (only === undefined) return showToast('未找到可运行的任务（package.json 中没有 scripts）')
  if (names.length === 1) return runScript(only)
  pickFrom(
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
    return [] // no JSON, no scripts
  }
}

/** A name may look like an option. */
const runScript = (name: string) => runWith(name.startsWith('-') ? 'npm run --' : 'npm run', name)

/** Runs the active tab's file, as it stands there, with what its extension asks for. */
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

/** The name reaches the program as it is, or not at all. */
async function runWith(program: string, name: string): Promise<void> {
  const quoted = await hostApi.run.quote(name)
  if (quoted === null) return showToast(`⚠️ 名称中有终端不能安全传递的字符: ${name}`)
  await runInFolder(`${program} ${quoted}`)
}
