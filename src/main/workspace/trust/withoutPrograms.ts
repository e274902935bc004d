/**
 * Settings with which a repository names programs for git to run, and what stands in for them. Filters and hooks are the
 * common ones; the others serve signing, merging and the way to a server.
 */
const standIns: [setting: RegExp, value: string][] = [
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
  [/^merge\..+\.driver$/, 'false'], // which leaves a conflict for the user
  [/^remote\..+\.uploadpack$/, 'git-upload-pack'],
  [/^remote\..+\.receivepack$/, 'git-receive-pack'],
  [/^http\.(?:.+\.)?sslverify$/, 'true'],
  [/^protocol\.(?:.+\.)?allow$/, 'user'],
  [/^submodule\..+\.update$/, 'checkout'],
  [/^hook\..+\.command$/, 'true'],
]

/**
 * Returns git settings that keep a repository's own programs from running. `listed` is what git prints of the settings:
 * scope and name in turn, each followed by a NUL. What the user has set for all repositories stays. A change that needs a
 * filter fails without it, or git would store another content.
 */
export function withoutPrograms(listed: string, isChange: boolean): string[] {
  const parts = listed.split('\0')
  const own = parts.filter((_, at) => at % 2 === 1 && /^(?:local|worktree)$/.test(parts[at - 1]!))
  const settings = new Set<string>()
  for (const name of own) {
    const [, value] = standIns.find(([setting]) => setting.test(name)) ?? []
    if (value === undefined) continue
    settings.add(`${name}=${value}`)
    const filter = /^filter\..+\./.exec(name)
    if (filter) settings.add(`${filter[0]}required=${isChange}`)
  }
  return [...settings, 'core.hooksPath=/dev/null', 'protocol.ext.allow=never']
}
