/*
 * Offers to install or uninstall an extension, depending on whether its id is among the installed
 * ones. While work on that extension is in progress, a disabled button with the progress text
 * takes its place.
 */
import type { InstalledExtension } from '../../../../shared/hostApi/extension'
import { Button } from '../../controls/buttons/Button'
import { Spinner } from '../../controls/Spinner'
import {
  installExtension,
  uninstallExtension,
  useInstalledExtension,
  useExtensionProgress,
} from './useExtensions'

interface InstallButtonProps {
  /**
   * Just what the two actions are given here, so gallery and installed extensions both fit.
   */
  extension: Pick<InstalledExtension, 'id' | 'displayName'>
  /** Adds the word "扩展" to the label, for use outside a list of extensions. */
  isAlone?: boolean
}

/** Installs or uninstalls an extension. */
export function InstallButton({ extension, isAlone }: InstallButtonProps) {
  const isInstalled = useInstalledExtension(extension.id) !== undefined
  // The disabled button shown meanwhile keeps a second click from starting the work again.
  const work = useExtensionProgress(extension.id)
  if (work)
    return (
      <Button disabled>
        <Spinner /> {work}
      </Button>
    )
  const word = isInstalled ? '卸载' : '安装'
  return (
    <Button
      kind={isInstalled ? 'plain' : 'primary'}
      title={`${word}扩展`}
      onClick={() => void (isInstalled ? uninstallExtension : installExtension)(extension)}
    >
      {isAlone ? `${word}扩展` : word}
    </Button>
  )
}
