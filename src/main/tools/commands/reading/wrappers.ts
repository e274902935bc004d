import { hasOption, optionValues, readOptions } from './words/readOptions'
import type { InnerCommand } from '../programs/Program'
import { programOf } from '../programs/programs'
import type { ShellWord } from './words/ShellWord'

/** Matches calls such as `poetry run pytest`. */
const projectRunner: InnerCommand = { calls: 'run', valued: '-n --name --with --python' }

/** Programs that run the command in their arguments. */
const wrappers: Partial<Record<string, InnerCommand>> = {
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
  command: { idle: '-v -V' },
  builtin: {},
  exec: { valued: '-a' },
  setsid: {},
  stdbuf: { valued: '-i -o -e' },
  caffeinate: { valued: '-t -w' },
  busybox: {},
  toybox: {},
  shx: {},
  strace: { valued: '-e -o -p -s -u' },
  script: {},
  watch: { valued: '-n --interval' },
  flock: { valued: '-w -E', operands: 1 },
  winpty: {},
  tmux: {
    calls: 'new new-session neww new-window splitw split-window run run-shell respawn-pane respawn-window',
    valued: '-s -n -c -t -F -x -y -e -l',
    folder: '-c',
  },
  start: {},
  call: {},
  parallel: { valued: '-j -a -n -N -I --jobs --arg-file', inputFile: '-a --arg-file' },
  xargs: {
    valued: '-a -d -E -I -J -L -n -P -R -s --arg-file --delimiter --max-args --max-procs --replace',
    placeholder: '-I -J --replace',
    inputFile: '-a --arg-file',
  },
  uvx: { valued: '-p --python --from --with' },
  pipx: { calls: 'run', valued: '--spec --python' },
  ssh: {
    valued: '-p -i -l -o -F -J -L -R -D -b -c -e -E -I -m -O -Q -S -w -W',
    operands: 1,
    isElsewhere: true,
  },
  bundle: { calls: 'exec' },
  ...Object.fromEntries(
    ['poetry', 'uv', 'pipenv', 'pdm', 'hatch', 'conda'].map((name) => [name, projectRunner]),
  ),
}

const wrapperOf = (name: string): InnerCommand | undefined =>
  programOf(name)?.runs?.command ?? (Object.hasOwn(wrappers, name) ? wrappers[name] : undefined)

/** Whether a call runs on another machine or in a container, so that its paths don't belong to this machine. */
export const runsElsewhere = ({ wrappers }: { wrappers: readonly string[] }): boolean =>
  wrappers.some((name) => wrapperOf(name)?.isElsewhere)

/** Environments in the project's folder. Packages installed there can be installed again. */
export const projectEnvironments: ReadonlySet<string> = new Set(
  'venv poetry uv pipenv pdm hatch conda'.split(' '),
)

/**
 * Programs that some package managers run without a subcommand, and whose names are never those of package scripts.
 */
const installedPrograms = /^(?:rimraf|del-cli|shx|vite|next|nuxt|nodemon|http-server)$/

interface Unwrapped {
  /** The wrapper's name. `npx` for equivalent calls of package managers. */
  wrapper: string
  folder?: ShellWord
  words: ShellWord[]
  placeholder?: string
  inputFile?: ShellWord
}

/** Removes the outermost wrapper from a call. Returns undefined if there is none. */
export function unwrap(name: string, args: readonly ShellWord[]): Unwrapped | undefined {
  const first = args[0]?.text ?? ''
  const { installed = '', runsInstalledDirectly } = programOf(name)?.runs ?? {}
  if (first && installed.split(' ').includes(first)) return unwrap('npx', args.slice(1))
  const called = first === 'run' ? args.slice(1) : args
  if (runsInstalledDirectly && installedPrograms.test(called[0]?.text ?? ''))
    return { wrapper: 'npx', words: [...called] }
  const wrapper = wrapperOf(name)
  if (wrapper?.group === first) return unwrap(name, args.slice(1))
  if (!wrapper || (wrapper.calls && !wrapper.calls.split(' ').includes(first))) return undefined
  const { valued, operands: own = 0, idle = '' } = wrapper
  const read = readOptions(wrapper.calls ? args.slice(1) : args, { valued, endsAtOperand: true })
  const behind = read.operands.slice(own)
  const start = behind.findIndex(({ text }) => !/^-|^\w+=/.test(text))
  if (start < 0 || hasOption(read, idle)) return undefined
  const valueOf = (names = '') => optionValues(read, names).at(-1)
  const placeholder = valueOf(wrapper.placeholder)?.text
  return {
    ...{ wrapper: name, words: behind.slice(start), placeholder },
    folder: valueOf(wrapper.folder),
    inputFile: valueOf(wrapper.inputFile),
  }
}

/** Removes an option that sets the working directory, as in `npm --prefix web run dev`. */
export function takeFolderOption(name: string, args: readonly ShellWord[]) {
  const { folderOption, isFolderFirst } = programOf(name)?.runs ?? {}
  const names = folderOption?.split(' ') ?? []
  const at = args.findIndex(({ text }) => names.includes(text.split('=')[0] ?? ''))
  const option = args[at]
  if (!option || (isFolderFirst && at > 0)) return undefined // the option has another meaning after the subcommand
  const value = /^[^=]+=([^]*)$/.exec(option.text)?.[1]
  return value === undefined
    ? { folder: args[at + 1], args: args.toSpliced(at, 2) }
    : { folder: { ...option, text: value }, args: args.toSpliced(at, 1) }
}
