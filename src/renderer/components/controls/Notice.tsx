import './notice.css'

/** One line under a form that says how it went. */
export function Notice({ text, isError }: { text: string; isError?: boolean }) {
  return (
    <p className="notice" role="status" data-error={isError || undefined}>
      {text}
    </p>
  )
}
