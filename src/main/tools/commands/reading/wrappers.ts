import type { ShellWord } from './shellTokens'

interface Wrapper {
  /** Its options that take the word behind them as their value. */
  valued?: string
  /** The one of them that names the folder to run in. */
  folder?: string
  /** Words of its own before the command, such as the limit of `timeout`. */
  operands?: number
}

/** Programs that run the command behind them. */
const wrappers: Record<string, Wrapper> = {
  nohup: {},
  nice: { valued: '-n --adjustment' },
  ionice: { valued: '-c -n --class --classdata' },
  timeout: { valued: '-s -k --signal --kill-after', operands: 1 },
  sudo: {
    valued: '-u -g -h -p -C -T -U -r -t -R -D --user --group --host --prompt --chdir --chroot',
    folder: '-D --chdir',
  },
  doas: { valued: '-u -C' },
  env: { valued: '-u -C --unset --chdir', folder: '-C --chdir' },
  'cross-env': {},
  time: { valued: '-f -o' },
  command: {},
  builtin: {},
  exec: { valued: '-a' },
  setsid: {},
  stdbuf: { valued: '-i -o -e' },
  caffeinate: { valued: '-t -w' },
  busybox: {},
  toybox: {},
  shx: {},
  script: {},
  watch: { valued: '-n --interval' },
  flock: { valued: '-w -E', operands: 1 },
  winpty: {},
  parallel: { valued: '-j -a -n -N -I --jobs --arg-file' },
  xargs: { valued: '-a -d -E -I -J -L -n -P -R -s --arg-file --delimiter --max-args --max-procs --replace' },
  npx: { valued: '-p --package' },
  bunx: { valued: '-p --package' },
}

/** How the package managers run an installed program. */
const managers: Record<string, string> = { npm: 'exec x', pnpm: 'exec dlx', yarn: 'exec dlx', bun: 'x' }
/** Some of them do so without such a word; of these programs it is certain that no script is meant. */
const installed = /^(?:rimraf|del-cli|shx|vite|next|nuxt|nodemon|http-server)$/

interface Unwrapped {
  /** The wrapper, or `npx` for a package manager's way to the same end. */
  wrapper: string
  folder?: ShellWord
  words: ShellWord[]
}

/** Takes one wrapper off a command; nothing when it has none. */
export function unwrap(name: string, args: readonly ShellWord[]): Unwrapped | undefined {
  if (Object.hasOwn(managers, name) && managers[name]?.split(' ').includes(args[0]?.text ?? ''))
    return unwrap('npx', args.slice(1))
  const called = args[0]?.text === 'run' ? args.slice(1) : args
  if (/^(?:pnpm|yarn|bun)$/.test(name) && installed.test(called[0]?.text ?? ''))
    return { wrapper: 'npx', words: [...called] }
  const wrapper = Object.hasOwn(wrappers, name) ? wrappers[name] : undefined
  if (!wrapper) return undefined
  const { folder, rest } = takeOptions(args, wrapper)
  const behind = rest.slice(wrapper.operands ?? 0)
  const words = behind.slice(
    Math.max(
      behind.findIndex(({ text }) => !text.startsWith('-')),
      0,
    ),
  )
  return words.length > 0 ? { wrapper: name, folder, words } : undefined
}

const folderOptions: Record<string, string> = {
  npm: '-C --prefix',
  pnpm: '-C --dir',
  yarn: '--cwd',
  git: '-C',
}

/** A program told to work in another folder: `npm --prefix web run dev`. */
export function takeFolderOption(name: string, args: readonly ShellWord[]) {
  const names = Object.hasOwn(folderOptions, name) ? (folderOptions[name]?.split(' ') ?? []) : []
  const at = args.findIndex(({ text }) => names.includes(text.split('=')[0] ?? ''))
  const option = args[at]
  if (!option || (name === 'git' && at > 0)) return undefined // further on it means something else
  const value = valueOf(option, args[at + 1])
  return { folder: value.word, args: args.toSpliced(at, value.isNext ? 2 : 1) }
}

function takeOptions(args: readonly ShellWord[], { valued = '', folder = '' }: Wrapper) {
  const takesValue = valued.split(' ')
  const namesFolder = folder.split(' ')
  let at = 0
  let found: ShellWord | undefined
  for (let word = args[at]; word?.text.startsWith('-') && word.text !== '-'; word = args[at]) {
    at++
    if (word.text === '--') break
    const name = word.text.split('=')[0] ?? ''
    if (!takesValue.includes(name)) continue
    const value = valueOf(word, args[at])
    if (namesFolder.includes(name)) found = value.word
    if (value.isNext) at++
  }
  return { folder: found, rest: args.slice(at) }
}

function valueOf(option: ShellWord, next: ShellWord | undefined) {
  const value = /^[^=]+=([^]*)$/.exec(option.text)?.[1]
  return value === undefined
    ? { word: next, isNext: true }
    : { word: { ...option, text: value }, isNext: false }
}
