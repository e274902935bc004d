import { fileIconFor } from '../../../fileTypes/fileIcons'
import { Icon } from '../../../theme/Icon'

interface FileIconProps {
  name: string
  size: number
  isFolder?: boolean
  /** Whether a folder is unfolded. */
  isOpen?: boolean
  theme?: 'colored' | 'minimal'
}

/** A file's icon. Its colour is mixed with the text colour, so that it is visible in all themes. */
export function FileIcon({ name, size, isFolder = false, isOpen, theme }: FileIconProps) {
  const { icon, color } = fileIconFor(name, isFolder, isOpen, theme)
  return <Icon name={icon} size={size} style={{ color: `color-mix(in srgb, ${color} 50%, var(--t))` }} />
}
