/*
 * Draws an entry's icon from the first source that has one: a picture from `useThemePicture`, then
 * a text badge if the theme is 'badge', and last the drawn `FileIcon`.
 */
import { fileBadgeFor } from '../../../fileTypes/fileIcons'
import { useIconTheme } from '../../../stores/iconTheme'
import { FileIcon } from '../../controls/files/FileIcon'
import { useThemePicture } from '../extensions/themeIcons'

interface TreeIconProps {
  name: string
  isFolder: boolean
  isOpen: boolean
}

/** An entry's icon in the icon theme that the user has chosen. */
export function TreeIcon({ name, isFolder, isOpen }: TreeIconProps) {
  const theme = useIconTheme()
  const picture = useThemePicture({ name, isFolder, isOpen })
  if (picture) return <img className="tree-picture" src={picture} alt="" draggable={false} />
  const badge = theme === 'badge' ? fileBadgeFor(name, isFolder) : undefined
  if (badge)
    return (
      <b className="tree-badge" style={{ color: `color-mix(in srgb, ${badge.color} 35%, var(--t))` }}>
        {badge.label}
      </b>
    )
  // Only 'minimal' is passed on as it is. A 'badge' theme without a badge for this name is drawn
  // as 'colored', and so is another theme without a picture.
  const drawn = theme === 'minimal' ? theme : 'colored'
  return <FileIcon name={name} size={15} isFolder={isFolder} isOpen={isOpen} theme={drawn} />
}
