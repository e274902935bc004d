import { fileIconFor } from '../../fileTypes/fileIcons'
import { Icon } from '../../theme/Icon'

/** A file's icon in its own colour, mixed with the text's, so that it can be seen in every theme. */
export function FileIcon({ name, size }: { name: string; size: number }) {
  const { icon, color } = fileIconFor(name, false)
  return <Icon name={icon} size={size} style={{ color: `color-mix(in srgb, ${color} 50%, var(--t))` }} />
}
