const programs = /^(?:npm|yarn|pnpm|npx|node|python3?|make|cargo|go)\s/
/** Without marks around it nobody can tell arguments from the words that follow. */
const bareCommand =
  /\b(?:(?:npm|yarn|pnpm)\s+(?:run\s+[\w:-]+|test|install|ci|start)|(?:yarn|pnpm)\s+(?:build|lint)|npx\s+[\w:-]+)\b/g
const mostCommands = 3

/** The commands that an acceptance text names: those between grave accents, and plain ones beside them. */
export function extractCommands(text: string): string[] {
  const quoted = Array.from(text.matchAll(/`([^`]+)`/g), ([, inner = '']) => inner.split('&&')).flat()
  const bare = text.replace(/`[^`]*`/g, '。').match(bareCommand) ?? []
  const commands = [...quoted.map((line) => line.trim()).filter((line) => programs.test(line)), ...bare]
  return [...new Set(commands)].slice(0, mostCommands)
}
