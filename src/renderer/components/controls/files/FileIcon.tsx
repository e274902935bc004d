import { fileIconFor } from '../../../fileTypes/fileIcons'
import { Icon } from '../../../theme/Icon'

interface FileIconProps {
  name: string
  size: number
  isFolder?: boolean
  /** Of a folder whose content is shown. */
  isOpen?: boolean
  theme?: 'colored' | 'minimal'
}

/** A file's icon in its own colour, mixed with the text's, so that it can be seen in every theme. */
export function FileIcon({ name, size, isFolder = false, isOpen, theme }: FileIconProps) {
  const { icon, color } = fileIconFor(name, isFolder, isOpen, theme)
  return <Icon name={icon} size={size} style={{ color: `color-mix(in srgb, ${color} 50%, var(--t))` }} />
}
