/*
 * The text button and the icon-only button that other controls build on. Both pass unknown props
 * on to the native element, and both default to type "button", as a plain one would submit a form
 * around it.
 */
import type { ComponentProps } from 'react'
import { Icon } from '../../../theme/Icon'
import type { IconName } from '../../../theme/icons'
import './button.css'

export interface ButtonProps extends ComponentProps<'button'> {
  /** "primary" is the main action; "quiet" has no border. */
  kind?: 'plain' | 'primary' | 'quiet'
  isDanger?: boolean
  icon?: IconName
}

/**
 * A false isDanger becomes undefined, which leaves the attribute out; React would write false as
 * data-danger="false", and a selector for the bare attribute would still match.
 */
export function Button({ kind = 'plain', isDanger, icon, className = '', children, ...rest }: ButtonProps) {
  return (
    <button
      type="button"
      className={`button ${className}`}
      data-kind={kind}
      data-danger={isDanger || undefined}
      {...rest}
    >
      {icon && <Icon name={icon} size={14} />}
      {children}
    </button>
  )
}

interface IconButtonProps extends Omit<ComponentProps<'button'>, 'children'> {
  icon: IconName
  /** The accessible name and tooltip. */
  label: string
  size?: number
}

export function IconButton({ icon, label, size = 16, className = '', ...rest }: IconButtonProps) {
  return (
    <button type="button" className={`icon-button ${className}`} title={label} aria-label={label} {...rest}>
      <Icon name={icon} size={size} />
    </button>
  )
}
