import type { Need, Program } from './Program'

const removing = 'remove|purge|autoremove|uninstall|erase|del'

const needs: readonly Need[] = [
  {
    calls: /^(?!.*\b(?:list|search|show|info|policy)\b|-[lLsQ])/,
    ...{ use: 'changes', what: '系统软件', places: systemFolders },
  },
]

/** Programs that install and remove software for the whole system. */
export const systemPackages: readonly Program[] = [
  { names: 'apt apt-get', hasSubcommands: true, changes: { lasting: { system: removing } }, needs },
  { names: 'aptitude yum dnf zypper apk', changes: { lasting: { system: removing } }, needs },
  { names: 'pacman', changes: { lasting: { system: '-R' } }, needs },
  { names: 'dpkg', changes: { lasting: { system: '-r|-P|--remove|--purge' } }, needs },
  { names: 'rpm', changes: { lasting: { system: '-e|--erase' } } },
  {
    names: 'brew',
    hasSubcommands: true,
    changes: { lasting: { system: removing } },
    prints: { isForShell: true },
  },
  { names: 'snap flatpak port choco winget scoop', changes: { lasting: { system: removing } } },
]

/** Returns the system folders, which only root can change. */
export function systemFolders(): string[] {
  return process.getuid?.() === 0 ? ['/usr', '/etc', '/var', '/opt', '/run'] : []
}
