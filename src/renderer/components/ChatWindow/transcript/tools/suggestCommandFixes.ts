/*
 * Maps a shell command to alternatives that the user can run instead. A leading `cd` is split off,
 * and the rest is tried against the rules in order. If none matches, it is tried against patterns
 * for local servers, which lead to a probe of the server's port. Mirror and proxy addresses come
 * from the settings, and suggestions that need an empty one are dropped or lose their registry
 * option.
 */
import { deployment } from '../../../../../shared/deployment'

export interface CommandFixSuggestion {
  label: string
  command: string
  /** The command only inspects the running one, which therefore needn't be stopped. */
  onlyInspects?: true
}

type Settings = Pick<typeof deployment, 'mirrorRegistryUrl' | 'pypiMirrorUrl' | 'gitCloneProxy'>
/**
 * The handler gets the match and the settings. A rule that matches but returns no fixes still ends
 * the search, so neither later rules nor the server patterns are tried.
 */
type Rule = [shape: RegExp, fixes: (found: RegExpExecArray, settings: Settings) => CommandFixSuggestion[]]

/** The first matching rule is used. */
const rules: Rule[] = [
  [
    /^npm\s+(?:i|install)(?:\s+([^]*))?$/,
    ([, args = ''], { mirrorRegistryUrl }) => {
      const mirror = registry(mirrorRegistryUrl)
      const install = joined('npm install', args)
      return [
        ...(mirror && !install.includes('--registry')
          ? [{ label: '换国内镜像源（更快）', command: install + mirror }]
          : []),
        {
          label: '换 pnpm 安装（省磁盘、更快）',
          command: (args ? `pnpm add ${args}` : 'pnpm install') + mirror,
        },
      ]
    },
  ],
  [
    /^pnpm\s+(?:i|install)(?:\s+([^]*))?$/,
    ([, args = ''], { mirrorRegistryUrl }) => [
      {
        label: '清缓存 + 重装（修复幽灵依赖/坏缓存）',
        command: joined('pnpm store prune && pnpm install', args) + registry(mirrorRegistryUrl),
      },
      { label: '退回 npm 安装', command: joined('npm install', args) + registry(mirrorRegistryUrl) },
    ],
  ],
  [
    /^yarn(?:\s+([^]*))?$/,
    ([, args = ''], { mirrorRegistryUrl }) => {
      // A bare `yarn` is written out as `yarn install`, while `yarn add x` keeps its arguments.
      const command = `yarn ${args || 'install'}`
      const mirror = registry(mirrorRegistryUrl)
      return [
        ...(mirror ? [{ label: '换国内镜像源重试', command: command + mirror }] : []),
        { label: '清缓存后重装', command: `yarn cache clean && ${command}` },
      ]
    },
  ],
  [
    /^git\s+clone\s+([^]*)$/,
    ([, target = ''], { gitCloneProxy }) => {
      // The address must stand at the start or after a space, so one that already follows a proxy
      // prefix is left alone. `$&` puts the matched part back behind the proxy.
      const proxied = target.replace(/(?<=^|\s)https:\/\/github\.com\//, `${gitCloneProxy}$&`)
      // An unchanged target isn't an HTTPS address on GitHub, so the proxy has nothing to offer.
      return gitCloneProxy && proxied !== target
        ? [{ label: '走 GitHub 加速代理克隆', command: `git clone ${proxied}` }]
        : []
    },
  ],
  [
    /^pip(\d?)\s+install(?:\s+([^]*))?$/,
    ([, version, args = ''], { pypiMirrorUrl }) =>
      pypiMirrorUrl
        ? [{ label: '换清华 PyPI 源重试', command: `pip${version} install ${args} -i ${pypiMirrorUrl}` }]
        : [],
  ],
]

/**
 * These patterns aren't anchored, so a server is also recognized in the middle of a longer line.
 * Each group captures an explicit port, and the second member is used when there is none.
 */
const servers: [shape: RegExp, usualPort: string][] = [
  [/python3?\s+-m\s+http\.server(?:\s+(\d+))?/, '8000'],
  [
    /npx serve(?:\s+-l\s+(\d+))?|vite preview(?:\s+--port\s+(\d+))?|npm run (?:dev|preview|serve|start)\b/,
    '5173',
  ],
]

/**
 * Suggests alternatives for a command that hangs or has failed. Only single commands get suggestions, because all other
 * parts of the line would run again.
 */
export function suggestCommandFixes(
  command: string,
  settings: Settings = deployment,
): CommandFixSuggestion[] {
  const { rest } = splitCdPrefix(command)
  for (const [shape, fixes] of rules) {
    const found = shape.exec(rest)
    // The rules take everything up to the end of the text, so `npm install && npm test` matches
    // the first one and is turned down here. The test sees the line without its `cd`, so `cd app
    // && npm install` still gets suggestions.
    if (found) return /[;&|<>`$()\n\r]/.test(rest) ? [] : fixes(found, settings)
  }
  for (const [shape, usualPort] of servers) {
    const found = shape.exec(rest)
    // Groups of alternatives that didn't take part are undefined. `vite preview --port 4000`
    // yields undefined and '4000', hence 4000, and `npm run dev` falls back to 5173.
    if (found) return [serverCheck(found.slice(1).find(Boolean) ?? usualPort)]
  }
  return []
}

/** Splits a leading `cd` from the rest of a command line. */
export function splitCdPrefix(command: string): { cwd: string; rest: string } {
  // `cd app && npm i` gives 'app' and 'npm i'. Without a separator nothing matches, and the
  // defaults return an empty folder and the whole command.
  const [, cwd = '', rest = command] = /^cd\s+(.+?)\s*(?:&&|;)([^]*)$/.exec(command) ?? []
  return { cwd: cwd.trim(), rest: rest.trim() }
}

/**
 * Starts with a space and is empty without an address, so callers can append it unconditionally.
 */
const registry = (url: string) => url && ` --registry=${url}`
const joined = (command: string, args: string) => (args ? `${command} ${args}` : command)

function serverCheck(port: string): CommandFixSuggestion {
  // `String.raw` leaves the backslash and the n for curl to interpret; otherwise the command would
  // contain a real line break.
  const command = String.raw`curl -sS -o /dev/null -w "HTTP %{http_code}\n" http://localhost:${port}`
  return { label: `验证服务已启动（curl 探测 :${port}）`, command, onlyInspects: true }
}
