import './notice.css'

/** A line with the result of a form. */
export function Notice({ text, isError }: { text: string; isError?: boolean }) {
  return (
    <p className="notice" role="status" data-error={isError || undefined}>
      {text}
    </p>
  )
}
