import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { readCommands } from '../reading/readCommands'
import { programOf } from '../programs/programs'
import { commandLine, wordsOf, type ShellCommand } from '../reading/words/ShellCommand'

const scaffolders = /^(?:create-\S+|cargo (?:new|init)|ng new|vue create|nuxi init|sv create)(?: |$)/

/** Returns the call of a program that creates a new project and can ask questions. */
export function findScaffolder(line: string, folder = '/'): ShellCommand | undefined {
  return readCommands(line, folder).find(
    (call) =>
      programOf(call.name)?.changes?.newProjects?.test(wordsOf(call)) || scaffolders.test(commandLine(call)),
  )
}

/**
 * Records the state of the folder before a scaffolder runs. Returns a function that checks afterwards whether
 * anything was created, and otherwise returns an error message.
 */
export function watchScaffolder(line: string, folder: string): (() => string | undefined) | undefined {
  const call = findScaffolder(line, folder)
  if (!call || call.args.some(({ text }) => /^(?:--help|-h|--version)$/.test(text))) return undefined
  // With `--prefix`, npm still writes to the folder in which it was called.
  const look = () => [folder, ...call.folders].map(entriesIn).join('\n')
  const before = look()
  return () =>
    look() === before
      ? '脚手架没有创建任何文件：它多半在等待选择，而这里没有人能回答。请用参数给出所有选项（如 --yes、--default、--template <模板>，npm create 时写在 -- 之后）再执行。'
      : undefined
}

/** Returns the names and modification times of the entries in a folder. */
function entriesIn(folder: string): string {
  try {
    const names = readdirSync(folder).toSorted()
    return names
      .map((name) => `${name} ${statSync(join(folder, name), { throwIfNoEntry: false })?.mtimeMs}`)
      .join('\n')
  } catch {
    return '' // the command line creates the folder
  }
}

const quickStart = '@quick-start/electron'
const templates =
  'vanilla / vanilla-ts / vue / vue-ts / react / react-ts / svelte / svelte-ts / solid / solid-ts'

/** Scaffolders with menus that need arrow keys, which prepared input can't control. */
const SCAFFOLDER_TUI_HINTS: { pattern: RegExp; hint: string }[] = [
  {
    pattern: new RegExp(quickStart),
    hint: `脚手架 ${quickStart} 使用方向键交互式 UI（选择模板），\`yes |\`管道无法操作会挂起超时。请改用非交互参数，在命令末尾追加 \`-- --template <模板>\`（可选模板：${templates}）。例如：npm create ${quickStart}@latest my-app -- --template react-ts`,
  },
  {
    pattern: /(?:^|[\s/])(?:create-)?tauri-app/,
    hint: `脚手架 tauri-app 使用交互式 UI（方向键选择模板），\`yes |\`管道无法操作会挂起超时。请改用非交互参数，在命令末尾追加 \`-- --template <模板>\`（可选：${templates} / yew / leptos / sycamore）。例如：npm create tauri-app@latest my-app -- --template react-ts`,
  },
]

/** Returns a hint for the model if a scaffolder would wait for arrow keys. Returns undefined if it can run. */
export function scaffolderHint(command: string): string | undefined {
  if (!findScaffolder(command) || command.includes('--template') || / -- /.test(command)) return undefined
  return SCAFFOLDER_TUI_HINTS.find(({ pattern }) => pattern.test(command))?.hint
}

/** Answers all questions of a scaffolder with "y". */
export const scaffolderAnswers = 'y\n'.repeat(200)
