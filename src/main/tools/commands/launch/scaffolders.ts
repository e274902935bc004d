const SCAFFOLDER_PREFIXES = [
  ...['npm create ', 'npx create-', 'npm init ', 'yarn create ', 'pnpm create ', 'cargo init ', 'cargo new '],
]

/** Whether a command sets up a new project and may ask questions meanwhile. */
export function isInteractiveCommand(command: string): boolean {
  return SCAFFOLDER_PREFIXES.some((prefix) => command.trim().startsWith(prefix))
}

const quickStart = '@quick-start/electron'
const templates =
  'vanilla / vanilla-ts / vue / vue-ts / react / react-ts / svelte / svelte-ts / solid / solid-ts'

/** Scaffolders whose choices are made with the arrow keys, which no prepared answer can do. */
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

/** What to tell the model of a scaffolder that would wait for arrow keys; nothing when it can run. */
export function scaffolderHint(command: string): string | undefined {
  if (!isInteractiveCommand(command) || command.includes('--template') || / -- /.test(command))
    return undefined
  return SCAFFOLDER_TUI_HINTS.find(({ pattern }) => pattern.test(command))?.hint
}

/** A "y" for every question that a scaffolder may ask. */
export const scaffolderAnswers = 'y\n'.repeat(200)
