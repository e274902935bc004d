import type { ComponentProps } from 'react'
import './badge.css'

/** A label for a kind or state. */
export const Badge = (props: ComponentProps<'i'>) => <i className="badge" {...props} />
