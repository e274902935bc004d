import type { ComponentProps } from 'react'
import './badge.css'

/** A word that says of what kind something is, or how it stands. */
export const Badge = (props: ComponentProps<'i'>) => <i className="badge" {...props} />
