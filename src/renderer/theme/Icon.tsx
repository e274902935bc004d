import type { SVGProps } from 'react'
import { drawings, type IconName } from './icons'

interface IconProps extends Omit<SVGProps<SVGSVGElement>, 'name' | 'ref'> {
  /** Names from stored data may be unknown; then an empty placeholder is shown. */
  name: IconName | (string & {})
  size?: number
}

export function Icon({ name, size = 16, className, ...rest }: IconProps) {
  const Drawing = Object.hasOwn(drawings, name) ? drawings[name as IconName] : null
  if (Drawing) return <Drawing size={size} className={className} strokeWidth={1.75} aria-hidden {...rest} />
  return (
    <span className={className} style={{ display: 'inline-block', width: size, height: size }} aria-hidden />
  )
}
