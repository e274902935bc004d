import { basename } from 'node:path'
import { isFile } from '../../../base/files/fileEntry'
import { isSubPath } from '../../../base/files/paths'
import { fileEffects, redirectEffects } from '../effects/fileEffects'
import type { ShellCommand } from '../reading/words/ShellCommand'
import { placesOf } from '../reading/words/ShellWord'

const PROTECTED_ENTRY_FILES = new Set([
  ...['main.js', 'main.ts', 'main.jsx', 'main.tsx', 'main.vue'],
  ...['index.js', 'index.ts', 'index.jsx', 'index.tsx', 'index.html', 'index.vue'],
  ...['App.jsx', 'App.tsx', 'App.vue', 'App.svelte'],
  ...['package.json', 'package-lock.json', 'yarn.lock', 'pnpm-lock.yaml'],
  ...['next.config.js', 'next.config.mjs', 'next.config.ts', 'angular.json'],
  ...['babel.config.js', 'babel.config.json'],
])
const protectedNames =
  /^(?:vite\.config\..*|tsconfig\..+\.json|webpack\..+\.config\.js|\.eslintrc.*|\.prettierrc.*)$/

/**
 * Returns an error if a command would overwrite one of a project's most important files, because no backup of it
 * would be made.
 */
export function checkEntryOverwrite(
  commands: readonly ShellCommand[],
  workspace: string,
): string | undefined {
  const isEntry = (path: string) => isProtected(basename(path)) && isSubPath(workspace, path) && isFile(path)
  const found = commands
    .flatMap((call) => {
      const effects = isCopy(call) ? fileEffects(call) : redirectEffects(withoutAppending(call))
      const overwrites = effects.filter(({ kind, places }) => kind === 'write' && places.some(isEntry))
      return isCopy(call) ? overwrites.filter(({ places }) => !isEdited(places[0], commands)) : overwrites
    })
    .flatMap(({ places }) => places)
    .find(isEntry)
  const name = found && basename(found)
  return (
    name &&
    `检测到命令试图整体覆盖工作区内的项目入口/配置文件「${name}」。整体覆盖会重写入口、破坏项目结构与格式一致性，属高危操作。请改用受控的代码编辑工具（replace-in-file / file-write，带自动备份）对「${name}」做增量修改，不要使用 shell 的 cp/mv/重定向整体覆盖。`
  )
}

const isCopy = ({ name }: ShellCommand): boolean => /^(?:cp|mv)$/.test(name)

/** Whether the new content is made from the old one, as in `jq … package.json > new && mv new package.json`. */
function isEdited(path: string | undefined, commands: readonly ShellCommand[]): boolean {
  return commands.some(
    (call) => !isCopy(call) && call.args.some((word) => placesOf(word, call.folders)[0] === path),
  )
}

/** Removes redirects that append to a file, because those keep its content. */
const withoutAppending = (call: ShellCommand): ShellCommand => ({
  ...call,
  redirects: call.redirects.filter(({ operator }) => !operator.includes('>>')),
})

function isProtected(name: string): boolean {
  return PROTECTED_ENTRY_FILES.has(name) || protectedNames.test(name)
}
