import { useId, type ReactNode } from 'react'
import './settingRow.css'

export function SettingCard({ title, children }: { title: string; children: ReactNode }) {
  const id = useId()
  return (
    <section className="setting-card" aria-labelledby={id}>
      <h4 id={id}>{title}</h4>
      {children}
    </section>
  )
}

interface SettingRowProps {
  label: string
  hint?: ReactNode
  /** Given to the control, so that the label belongs to it. */
  htmlFor?: string
  children: ReactNode
}

export function SettingRow({ label, hint, htmlFor, children }: SettingRowProps) {
  return (
    <div className="setting-row">
      <label htmlFor={htmlFor}>{label}</label>
      <div className="setting-control">
        {children}
        {hint && <small>{hint}</small>}
      </div>
    </div>
  )
}

/** One line under a form that says how it went. */
export function Notice({ text, isError }: { text: string; isError?: boolean }) {
  return (
    <p className="setting-notice" role="status" data-error={isError || undefined}>
      {text}
    </p>
  )
}
