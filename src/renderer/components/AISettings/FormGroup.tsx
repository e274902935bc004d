import type { ReactNode } from 'react'

export function FormGroup(props: { label: string; htmlFor: string; children: ReactNode }) {
  return (
    <div className="ai-group">
      <label htmlFor={props.htmlFor}>{props.label}</label>
      {props.children}
    </div>
  )
}
