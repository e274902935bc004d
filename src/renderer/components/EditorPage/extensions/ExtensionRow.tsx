/*
 * Draws one extension as a list item, whose main button opens it and whose footer holds the
 * caller's details and buttons beside the install button. Gallery and installed extensions both
 * fit: the optional parts are chosen by the fields that are present.
 */
import type { ReactNode } from 'react'
import type { GalleryExtension, InstalledExtension } from '../../../../shared/hostApi/extension'
import { ExtensionIcon } from './facts'
import { InstallButton } from './InstallButton'
import { openExtension } from './openExtension'

interface ExtensionRowProps {
  extension: GalleryExtension | InstalledExtension
  /**
   * Sets only the data-disabled attribute, which is left off when false. The row's buttons keep
   * working.
   */
  isDisabled?: boolean
  /** Shown at the left of the last line. */
  details: ReactNode
  /** Further buttons beside the install button. */
  children?: ReactNode
}

export function ExtensionRow({ extension, isDisabled, details, children }: ExtensionRowProps) {
  // Without a `publisherName` field the row shows `publisher`, and without `icon` the default
  // icon.
  const { displayName, description, version, publisher } = extension
  return (
    <li className="extension-row" data-disabled={isDisabled || undefined}>
      <button type="button" title={description || displayName} onClick={() => openExtension(extension)}>
        <ExtensionIcon address={'icon' in extension ? extension.icon : undefined} size={34} />
        <h3>
          <span>{displayName}</span>
          {version && <small>{version}</small>}
        </h3>
        <small>{'publisherName' in extension ? extension.publisherName : publisher}</small>
        {description && <p>{description}</p>}
      </button>
      <footer>
        <small>{details}</small>
        {children}
        <InstallButton extension={extension} />
      </footer>
    </li>
  )
}
