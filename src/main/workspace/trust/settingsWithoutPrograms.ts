/** Git settings whose value is a command that git runs. */
export const settingWithCommand =
  /^(?:core\.(?:pager|editor|sshcommand|fsmonitor|askpass|gitproxy|alternaterefscommand)|sequence\.editor|diff\.external|gpg\.(?:.+\.)?program|gpg\.ssh\.defaultkeycommand|pager\.\w+|credential\.(?:.+\.)?helper|.+\.(?:textconv|clean|smudge|process|driver|cmd|command|uploadpack|receivepack))$/i

/** Git settings that name a file or folder with commands. */
const settingWithCommandFile = /^(?:core\.hookspath|include(?:if\..+)?\.path)$/i

/** Whether git runs a program because of a setting. An alias has to begin with "!". */
export function startsProgram(setting: string, value: string): boolean {
  if (/^alias\./i.test(setting)) return value.startsWith('!')
  if (/^(?:|true|false)$/.test(value)) return false
  return settingWithCommand.test(setting) || settingWithCommandFile.test(setting)
}

/**
 * Repository settings that name a program for git to run, each with a harmless replacement. The most common ones are
 * filters and hooks; the others are used for signing, merging and server connections.
 */
const replacements: [setting: RegExp, value: string][] = [
  [/^filter\..+\.(?:clean|smudge|process)$/, ''],
  [/^core\.(?:askpass|gitproxy|alternaterefscommand)$/, ''],
  [/^core\.sshcommand$/, 'ssh'],
  [/^(?:core|sequence)\.editor$/, 'true'],
  [/^credential\.(?:.+\.)?helper$/, ''],
  [/^commit\.gpgsign$/, 'false'],
  [/^gpg\.program$|^gpg\.openpgp\.program$/, 'gpg'],
  [/^gpg\.x509\.program$/, 'gpgsm'],
  [/^gpg\.ssh\.program$/, 'ssh-keygen'],
  [/^gpg\.ssh\.defaultkeycommand$/, ''],
  [/^merge\..+\.driver$/, 'false'], // leaves a conflict for the user to resolve
  [/^remote\..+\.uploadpack$/, 'git-upload-pack'],
  [/^remote\..+\.receivepack$/, 'git-receive-pack'],
  [/^http\.(?:.+\.)?sslverify$/, 'true'],
  [/^protocol\.(?:.+\.)?allow$/, 'user'],
  [/^submodule\..+\.update$/, 'checkout'],
  [/^hook\..+\.command$/, 'true'],
]

const always = [
  'core.hooksPath=/dev/null',
  'protocol.ext.allow=never',
  'submodule.recurse=false',
  'maintenance.auto=false', // it can have a hook that no setting overrides
]

/**
 * Returns git settings that prevent a repository from running its own programs. `listed` is the output of `git
 * config`: scope and name alternate, each followed by a NUL. Settings that the user has made for all repositories
 * stay in effect. A change fails if it needs a filter, because git would otherwise store different content.
 */
export function settingsWithoutPrograms(listed: string, isChange: boolean): string[] {
  const parts = listed.split('\0')
  const own = parts.filter((_, at) => at % 2 === 1 && /^(?:local|worktree)$/.test(parts[at - 1]!))
  const settings = new Set<string>()
  for (const name of own) {
    const [, value] = replacements.find(([setting]) => setting.test(name)) ?? []
    if (value === undefined) continue
    settings.add(`${name}=${value}`)
    const filter = /^filter\..+\./.exec(name)
    if (filter) settings.add(`${filter[0]}required=${isChange}`)
  }
  return [...settings, ...always]
}
