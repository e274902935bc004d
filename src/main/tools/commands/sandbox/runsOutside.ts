import {
  parse,
  type AndOr,
  type Command,
  type PipelineNode,
  type Redirect,
  type Script,
  type Word,
} from 'unbash'

/** A program with its words, parted by blanks. What another command prints there stands as "0". */
type Call = [program: string, words: string]

/** Programs that need the user's other processes, and those that usually take what they print. */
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
  // The user's own browser shows a page or a document.
  'xdg-open':
    /^(?:https?:\/\/(?:localhost|127\.0\.0\.1)(?:[:/]\S*)?|[^-/~:][^:]*\.(?:html?|pdf|png|jpe?g|svg))$/,
}

/** Programs that do to files just what stands in their line. */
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
 * Whether a line runs without the sandbox, since it would fail there and can do no more than it says: it needs other
 * processes, or it changes files outside and the user has agreed to it.
 */
export function runsOutside(line: string, isAgreed: boolean): boolean {
  const calls = callsIn(parse(line))
  const fit = (tools: Record<string, RegExp>) =>
    calls.every(([program, words]) => Object.hasOwn(tools, program) && tools[program]!.test(words))
  return fit(processTools) || (isAgreed && fit(fileTools))
}

/** What no rule fits. */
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
