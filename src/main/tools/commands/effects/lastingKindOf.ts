import { programs } from '../programs/programs'
import type { LastingKind } from './Effect'

/**
 * Calls whose effect can't be undone with a backup of files. Each line contains a program and words that its
 * arguments contain in this order. As a program, "*" stands for all that may run the words in their arguments, unlike
 * `echo` or `cat`. "a|b" matches either word, "a*" a beginning, "*a" an end, "*a*" a part. "-x" also matches combined
 * options, and "!a" means that the word must not occur.
 */
const rules: Partial<Record<LastingKind, string>> = {
  database: `
    * *db:drop*|*db:reset*|*db:purge*|db:wipe|*database:drop|schema:drop|ecto.drop|ecto.reset
    * migrate:fresh|migrate:reset|db:migrate:undo:all
    * db|database drop|reset
    python|python3 *manage.py flush|reset_db
    manage.py flush|reset_db`,
  remote: `
    ssh-copy-id
    cargo publish|unpublish|deprecate|yank !--dry-run
    twine upload
    gem push|yank
    poetry|uv|flit|hatch publish`,
  system: `
    shutdown|reboot|poweroff|halt|stop-computer|restart-computer
    init|telinit 0|1|6
    systemctl|service|rc-service stop|disable|mask|kill|poweroff|reboot|halt|suspend|hibernate|isolate
    systemctl enable|link|edit|import-environment|set-environment|set-property
    systemd-run
    busctl|gdbus call
    gsettings|dconf set|reset|reset-recursively|write|load
    dbus-send
    userdel|deluser|groupdel|delgroup|usermod|passwd|chpasswd|chsh|visudo|remove-localuser
    iptables|ip6tables -F|-X|-P|-D|--flush
    nft flush|delete
    ufw disable|reset|delete
    crontab !-l
    at !-l !-q !-V
    batch !-V
    launchctl remove|unload|bootout|disable
    defaults delete|write|import
    pip|pip3|pipx uninstall
    reg delete|add|import
    sc|net delete|stop|/delete
    schtasks /delete|/change
    bcdedit|vssadmin|swapoff|umount|rmmod
    sysctl -w
    security delete-*
    gpg --delete-*
    ssh-add -D`,
}

interface Rule {
  kind: LastingKind
  words: string[][]
  without: string[]
}

function ruleOf(kind: LastingKind, words: readonly string[]): Rule {
  return {
    kind,
    words: words.filter((word) => !word.startsWith('!')).map((word) => word.split('|')),
    without: words.filter((word) => word.startsWith('!')).map((word) => word.slice(1)),
  }
}

const byProgram = new Map<string, Rule[]>()

function add(program: string, rule: Rule): void {
  byProgram.set(program, [...(byProgram.get(program) ?? []), rule])
}

for (const [kind, line] of linesOf(rules)) {
  const [names = '', ...words] = line.split(' ')
  for (const program of names.split('|')) add(program, ruleOf(kind, words))
}
for (const { names, changes } of programs)
  for (const [kind, line] of linesOf(changes?.lasting ?? {}))
    for (const program of names.split(/\s+/)) add(program, ruleOf(kind, line.split(' ').filter(Boolean)))

function linesOf(all: Partial<Record<LastingKind, string>>): [LastingKind, string][] {
  return Object.entries(all).flatMap(([kind, lines]) =>
    lines
      .trim()
      .split('\n')
      .map((line): [LastingKind, string] => [kind as LastingKind, line.trim()]),
  )
}

/** Returns the kind of lasting effect that a call has, or undefined for most calls. */
export function lastingKindOf(program: string, words: readonly string[]): LastingKind | undefined {
  const named = byProgram.get(program) ?? byProgram.get(program.replace(/\..*/, '.*')) ?? []
  return named.find((rule) => fits(rule, words))?.kind
}

function fits({ words, without }: Rule, given: readonly string[]): boolean {
  let at = 0
  const isThere = (wanted: readonly string[]) => {
    const isOption = wanted[0]!.startsWith('-')
    const found = given.findIndex(
      (word, index) => (isOption || index >= at) && wanted.some((one) => matches(one, word)),
    )
    if (!isOption) at = found + 1
    return found >= 0
  }
  return words.every(isThere) && !without.some((one) => given.some((word) => matches(one, word)))
}

function matches(wanted: string, word: string): boolean {
  if (/^-\w$/.test(wanted)) return /^-[^-]/.test(word) && word.includes(wanted[1]!)
  const text = wanted.replaceAll('*', '').toLowerCase()
  const given = word.toLowerCase()
  if (wanted.startsWith('*')) return wanted.endsWith('*') ? given.includes(text) : given.endsWith(text)
  return wanted.endsWith('*') ? given.startsWith(text) : given === text || given.startsWith(`${text}=`)
}
