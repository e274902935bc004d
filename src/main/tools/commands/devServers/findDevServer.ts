import { basename } from 'node:path'
import { readTextOf } from '../projectFiles'
import { readCommands } from '../reading/readCommands'
import { programOf } from '../programs/programs'
import { commandLine, wordsOf, type ShellCommand } from '../reading/words/ShellCommand'

const DEV_SERVER_PATTERNS = [
  /^vite(?:\s|$)/i,
  /^(?:webpack-dev-server|webpackserver)(?:\s|$)/i,
  /^nodemon(?:\s|$)/i,
  /^next\s+dev/i,
  /^nuxt\s+dev/i,
  /^vue-cli-service\s+serve/i,
  /^react-scripts\s+start/i,
  /^ng\s+serve/i,
  // The prompt tells the model to use this for plain pages.
  /^python[\d.]*\s.*-m\s*http\.server/i,
  /^(?:serve|http-server|live-server|json-server)(?:\s|$)/i,
  /^(?:node|tsx|ts-node|deno)\s(?:.*[\s/\\])?server\.[cm]?[jt]s(?:\s|$)/i,
  /^python[\d.]*\s.*(?:manage\.py\s+runserver|-m\s*(?:flask|uvicorn)\s)/i,
  /^(?:uvicorn|gunicorn|hypercorn|flask\s.*\brun|streamlit\s+run|php\s+-S|rails\s+s)\b/i,
]

const watching =
  /^(?:tsc|vue-tsc|rollup|webpack|esbuild|sass|postcss|tailwindcss|babel|swc|tsup|unocss|vite build|cargo watch|gulp watch|parcel watch)\b/
const watchOption = /\s(?:--watch(?:=\S*)?|-\w*w)(?:\s|$)|\swatch\b/

/** Whether a command rebuilds or checks files whenever they change, without starting a server. */
export function isWatcher(command: string, folder: string): boolean {
  const calls = readCommands(command, folder, { readFile: readManifestText })
  const inner = calls.filter(({ name }) => !programOf(name)?.runs?.scripts)
  const isWatch = (call: ShellCommand) =>
    watching.test(commandLine(call)) && watchOption.test(commandLine(call))
  return inner.some(isWatch) && !inner.some((call) => !isWatch(call) && isServer(call))
}

function readManifestText(path: string): string | undefined {
  return basename(path) === 'package.json' ? readTextOf(path) : undefined
}

/** Returns the part of a command line that starts a development server. */
export function findDevServer(command: string, folder: string): ShellCommand | undefined {
  return readCommands(command, folder).find((call) => isServer(call))
}

function isServer(call: ShellCommand): boolean {
  const line = commandLine(call)
  if (programOf(call.name)?.runs?.servers?.test(wordsOf(call))) return true
  return DEV_SERVER_PATTERNS.some((pattern) => pattern.test(line)) && !isBuild(line)
}

/** Returns a name that is the same for every start of a server, whatever its options and port. */
export function serverName({ name, args }: ShellCommand): string {
  const words = args.map(({ text }) => text).filter((text) => !/^-|^[\d.:]+$/.test(text))
  return [name, ...words].join(' ')
}

/** Whether a command such as `vite build` looks like a server but ends by itself. */
function isBuild(line: string): boolean {
  return /^vite\s+(?:build|optimize)\b/i.test(line) && !/\s(?:--watch|-w)\b/.test(line)
}
