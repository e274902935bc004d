import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { getAppRoot, homeFolder, settingsFolder } from '../../base/program/appFolders'
import { runProgram } from '../../base/processes/childProcess'

/** The setting that opens the program minimised at login: an autostart entry, a launch agent or a registry key. */
interface LoginItem {
  get(): Promise<boolean>
  set(enabled: boolean): Promise<void>
}

const runKey = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run'

/**
 * The entry calls a script that starts the program with this Node or, if that was replaced by an update, with another
 * one. On Windows, the script also hides the console window.
 */
export function loginItem(): LoginItem {
  const script = (name: string) => join(getAppRoot()!, 'scripts', name)
  if (process.platform === 'win32')
    return registryItem(['wscript.exe', '//B', '//E:JScript', script('startAtLogin.js'), process.execPath])
  const command = ['/bin/sh', script('startAtLogin.sh'), process.execPath]
  if (process.platform === 'darwin') {
    return fileItem(
      join(homeFolder(), 'Library/LaunchAgents/com.quorvel.desktop.plist'),
      launchAgent(command),
    )
  }
  return fileItem(join(settingsFolder(), 'autostart/quorvel.desktop'), autostartEntry(command))
}

function fileItem(file: string, text: string): LoginItem {
  return {
    get: () =>
      readFile(file).then(
        () => true,
        () => false,
      ),
    async set(enabled) {
      if (!enabled) return rm(file, { force: true })
      await mkdir(dirname(file), { recursive: true })
      await writeFile(file, text)
    },
  }
}

function registryItem(command: string[]): LoginItem {
  const reg = async (...args: string[]) =>
    (await runProgram('reg', args, { timeoutMs: 10_000 })).exitCode === 0
  // Windows ignores entries longer than 260 characters.
  const line = command.map((word) => (word.includes(' ') ? `"${word}"` : word)).join(' ')
  return {
    get: () => reg('query', runKey, '/v', 'Quorvel'),
    async set(enabled) {
      if (enabled) await reg('add', runKey, '/v', 'Quorvel', '/t', 'REG_SZ', '/d', line, '/f')
      else await reg('delete', runKey, '/v', 'Quorvel', '/f')
    },
  }
}

function autostartEntry(command: string[]): string {
  const exec = command
    .map((word) => `"${word.replace(/(["`$\\])/g, '\\$1').replaceAll('%', '%%')}"`)
    .join(' ')
  return `[Desktop Entry]\nType=Application\nName=Quorvel\nExec=${exec}\nX-GNOME-Autostart-enabled=true\n`
}

function launchAgent(command: string[]): string {
  const escape = (word: string) => word.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
  const words = command.map((word) => `    <string>${escape(word)}</string>`).join('\n')
  return `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0">
<dict>
  <key>Label</key>
  <string>com.quorvel.desktop</string>
  <key>ProgramArguments</key>
  <array>
${words}
  </array>
  <key>RunAtLoad</key>
  <true/>
</dict>
</plist>
`
}
