import {
  parse,
  type AndOr,
  type Command,
  type PipelineNode,
  type Redirect,
  type Script,
  type Word,
} from 'unbash'

/** A program and its arguments, separated by spaces. "0" stands for the output of another command. */
type Call = [program: string, words: string]

/**
 * Programs that need access to the user's other processes, and those that usually process their output. The patterns
 * match allowed arguments.
 */
const processTools: Record<string, RegExp> = {
  ...each('lsof ss netstat ps pgrep pwdx kill', /^[^/~]*$/),
  fuser: /^(?:[^/~]|\d\/(?:tcp|udp)\b)*$/,
  crontab: /^-l$/,
  grep: /^(?:-[ivEnowcqF]+ )*[^/~\s-]+$/,
  ...each('head tail', /^(?:-n ?\+?\d+|-\d+)?$/),
  ...each('wc sort uniq', /^(?:-\w+ ?)*$/),
  cut: /^(?:-[dfc] ?(?:\W|[\d,-]+) ?)+$/,
  awk: /^(?:-F ?\S+ )?(?:NR ?[<>=!]=? ?\d+ ?)?\{ ?print \$\d+ ?;? ?\}$/,
  xargs: /^(?:-r |-n ?\d+ )*kill(?: -\w+)*$/,
  ...each('tr echo true sleep', /^/),
  // Shows a page or document in the user's browser.
  'xdg-open':
    /^(?:https?:\/\/(?:localhost|127\.0\.0\.1)(?:[:/]\S*)?|[^-/~:][^:]*\.(?:html?|pdf|png|jpe?g|svg))$/,
}

/** Programs that change only the files in their arguments. */
const fileTools: Record<string, RegExp> = {
  ...each('rm rmdir mv chmod chown tee truncate crontab echo printf true', /^/),
  git: /^config --(?:global|system) (?!.*(?:-e|--edit)\b)/,
  ...each('npm pnpm yarn pip pip3 conda', /^config (?:set|delete|unset) /),
  sed: /^(?:-[Enr] )*-i\S* (?:-[Enr] )*(?:\/[^/]*\/|[\d,$]+)?(?:d|s([/|#,])(?:(?!\1).)*\1(?:(?!\1).)*\1[gIi\d]*) (?!-)(?!.* -)/,
}

function each(programs: string, words: RegExp): Record<string, RegExp> {
  return Object.fromEntries(programs.split(' ').map((program) => [program, words]))
}

/**
 * Whether a command line runs without the sandbox. That is the case if it would fail there and can't do more than it
 * shows: it accesses other processes, or it changes files outside and the user has agreed.
 */
export function runsOutside(line: string, isAgreed: boolean): boolean {
  const calls = callsIn(parse(line))
  const fit = (tools: Record<string, RegExp>) =>
    calls.every(([program, words]) => Object.hasOwn(tools, program) && tools[program]!.test(words))
  return fit(processTools) || (isAgreed && fit(fileTools))
}

/** Stands for a call that no rule allows. */
const anything: Call[] = [['', '']]

function callsIn({ commands }: Pick<Script, 'commands'>): Call[] {
  return commands.flatMap(({ command, background }) => (background ? anything : callsOf(command)))
}

function callsOf(node: PipelineNode | AndOr): Call[] {
  switch (node.type) {
    case 'AndOr':
    case 'Pipeline':
      return node.commands.flatMap(callsOf)
    case 'Subshell':
      return callsIn(node.body)
    case 'Command':
      return callOf(node)
    default:
      return anything
  }
}

function callOf({ name, prefix, suffix }: Command): Call[] {
  if (!name || name.parts || prefix.length > 0) return anything
  const inner: Call[] = []
  const words: string[] = []
  for (const part of suffix) {
    if (part.type === 'Word') words.push(textOf(part, inner))
    else if (part.type !== 'Redirect' || !isHarmless(part)) return anything
  }
  return [[name.value, words.join(' ')], ...inner]
}

const isHarmless = ({ operator, target }: Redirect): boolean =>
  target?.text === '/dev/null' || (operator === '>&' && /^[12]$/.test(target?.text ?? ''))

function textOf({ parts, value }: Word, inner: Call[]): string {
  if (!parts) return value
  const all = parts.flatMap((part) => (part.type === 'DoubleQuoted' ? part.parts : part))
  return all
    .map((part) => {
      if (part.type === 'Literal' || part.type === 'SingleQuoted') return part.value
      if (part.type === 'Glob') return part.text
      inner.push(...(part.type === 'CommandExpansion' && part.script ? callsIn(part.script) : anything))
      return '0'
    })
    .join('')
}
