import { Fragment } from 'react'

/** Control characters, marks that change the reading direction, and characters that look like spaces. */
const hidden =
  /([^\P{C}\n\t]|[\p{Zl}\p{Zp}\p{Variation_Selector}]|(?! )\p{Zs}|[\u115f\u1160\u2800\u3164\uffa0])/u

/**
 * Shows a text with all invisible characters made visible and in its real order, so that a command can't hide anything.
 */
export function ExactText({ text }: { text: string }) {
  return (
    <span className="exact-text">
      {text.split(hidden).map((part, at) =>
        at % 2 === 0 ? (
          <Fragment key={at}>{part}</Fragment>
        ) : (
          <mark key={at} title="看不见的字符">
            U+{part.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}
          </mark>
        ),
      )}
    </span>
  )
}
