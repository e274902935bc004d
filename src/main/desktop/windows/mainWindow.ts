import type { ShellWindow } from '../../bridge/ShellWindow'
import type { DesktopShell } from '../DesktopShell'

export const openMainWindow = (shell: DesktopShell): Promise<ShellWindow> =>
  shell.openWindow({
    kind: 'main',
    url: '/',
    width: 1400,
    height: 900,
    minWidth: 1024,
    minHeight: 680,
    isMinimised: process.argv.includes('--minimised'), // used when the program opens at login
  })

/** Shows the main window. Opens it again if it was closed before the editor window. */
export async function showMainWindow(shell: DesktopShell): Promise<void> {
  await (shell.mainWindow() ?? (await openMainWindow(shell))).restore()
}
