/** Functions that parse the output of development servers. Colour codes have to be removed before. */

const isTaken = /in use|trying another|is busy/i
const announced =
  /(?:Local|listening on|Server running at|Available on|started on|You can now view|started at|running at)[:\s]+(https?:\/\/[^\s"'`>)]+)/gi
/**
 * The lookahead rejects longer host names, so `localhost.example.com` doesn't count as this
 * machine.
 */
const local = /https?:\/\/(?:localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1?\])(?![\w.-])[^\s"'`>)]*/gi
const bare = /\b[Pp]ort(?::\s*|\s+)(\d{1,5})\b/g

/** Returns the address in a server's output, unless it has one of the program's own ports. */
export function extractServerUrl(output: string, ownPorts: readonly number[]): string | undefined {
  // These lines go first because they name a port that the server didn't get: "Port 5173 is in
  // use, trying another one" would otherwise yield 5173 through `bare`.
  const lines = output.split(/\r?\n/).filter((line) => !isTaken.test(line))
  const text = lines.join('\n')
  // The order is the preference: an address after a phrase such as "Local:" beats any other local
  // address, and a mere "port 3000" counts last, wherever it is in the output.
  const addresses = [
    ...Array.from(text.matchAll(announced), ([, address = '']) => address),
    ...Array.from(text.matchAll(local), ([address]) => address),
    ...Array.from(text.matchAll(bare), ([, port]) => `http://localhost:${port}`),
  ]
  // The wildcard hosts become `localhost`, and punctuation that ends a sentence is cut off. `bare`
  // also accepts five digits above 65535, which `canParse` then rejects. An address without an
  // explicit port gives 0 here.
  return addresses
    .map((address) => address.replace(/0\.0\.0\.0|\[::\]/, 'localhost').replace(/[.,;:!?]+$/, ''))
    .find((address) => URL.canParse(address) && !ownPorts.includes(Number(new URL(address).port)))
}

const progress =
  /rendering (?:chunks|modules|\d)|transforming|building|Built in|prebundle|optimized deps|Dependencies optimized|checking for updates|Installing packages|added \d+ package|^✓\s+\d+ modules/i
const importantLine =
  /https?:\/\/|Local:|Network:|listening on|Server running|ready in|compiled|error|ERR|fail|Cannot|can't|not found|ENOENT|EADDRINUSE|EACCES|Module|warning|Port \d/i

/** Returns the most important lines of a server's output after its start. */
export function summarizeServerLog(output: string): string {
  // A line that matches both patterns is dropped, since progress is ruled out first. The first
  // five lines remain, each cut to 200 characters.
  return linesOf(output)
    .filter((line) => !progress.test(line) && importantLine.test(line))
    .slice(0, 5)
    .map((line) => collapse(line).slice(0, 200))
    .join('\n  ')
}

const buildErrors = new RegExp(
  [
    'error during build|Failed to compile|compilation failed|Rollup failed|Module build failed',
    'Could not resolve|Failed to resolve|Unable to resolve|Cannot find module|Module not found',
    'vite:error|\\[vite\\] Internal Server Error|\\[plugin:vite|\\[vite:\\w+\\]:',
    'SyntaxError|Unexpected token|is not defined|TS\\d+: error|ERROR in|error\\[',
    'ELIFECYCLE|command failed|exited with code|pre-transform error|transform error',
    'Cannot find native binding|No native build was found|Failed to load native binding',
    'binding-[a-z0-9]+\\.mjs|napi-rs',
  ].join('|'),
  'i',
)

/**
 * Returns only the first matching line, cut to 300 characters, or undefined if none matches.
 */
export function findBuildError(output: string): string | undefined {
  const line = linesOf(output).find((text) => buildErrors.test(text))
  return line && collapse(line).slice(0, 300)
}

export function reportsPortInUse(output: string): boolean {
  return /EADDRINUSE|address already in use|port \d+ is in use|already in use|ERR_SERVER_ALREADY_LISTEN/i.test(
    output,
  )
}

/** Returns the ports that an output reports as being in use. */
export function portsInUse(output: string): number[] {
  // Ports are read only from lines that report the conflict themselves. "EADDRINUSE: address
  // already in use :::3000" gives 3000 through the last colon. A port reported twice is returned
  // twice.
  const lines = linesOf(output).filter(reportsPortInUse)
  return lines.flatMap((line) =>
    Array.from(line.matchAll(/(?::|\bport\s+)(\d{2,5})\b/gi), ([, port]) => Number(port)),
  )
}

const failures = /error|ERR|fail|Module|Cannot|can't|not found|找不到|ENOENT|EADDRINUSE|EACCES|EPERM/i

/** Explains why a server has ended right after its start. */
export function exitReason(output: string, exitCode: number | null): string {
  const head = `Dev server 过早退出 (exitCode=${exitCode})`
  const lines = linesOf(output)
  const failed = lines.filter((line) => failures.test(line)).slice(0, 4)
  // Up to four failure lines are shortened to their messages. If no line looks like a failure, the
  // last three lines serve as the explanation.
  const messages = failed.length > 0 ? failed.map(messageIn) : lines.slice(-3)
  const tail = messages.map(collapse).filter(Boolean).join(' | ').slice(0, 800)
  return tail.length > 3 ? `${head}: ${tail}` : head
}

function messageIn(line: string): string {
  // Prefers the text in `new Error("…")`, then whatever follows "error:", then the whole line. A
  // line that ends with "Error:" gives an empty text, which `exitReason` filters out.
  return /new Error\(["'`](.*?)["'`]\)/.exec(line)?.[1] ?? /error:(.*)/i.exec(line)?.[1] ?? line
}

function linesOf(output: string): string[] {
  // Splitting at a lone carriage return, too, separates progress messages that overwrite each
  // other in a terminal.
  return output
    .split(/[\r\n]+/)
    .map((line) => line.trim())
    .filter(Boolean)
}

function collapse(line: string): string {
  return line.replace(/\s+/g, ' ').trim()
}
