/*
 * Draws a tree that mixes parsed parts with HTML elements. An entry with `attributes` becomes an
 * element, and its children go through drawNested again with the same `draw`, while other entries
 * go straight to `draw`. Blocks and inline content can thus share the handling of HTML.
 */
import { createElement, type ReactNode } from 'react'
import type { HtmlElement } from '../reading/nestHtml'
import { Link } from './Link'
import { Picture } from './Picture'

/** Renders a text's parts and the HTML elements around them. */
export const drawNested = <Part extends object>(
  parts: (Part | HtmlElement<Part>)[],
  draw: (part: Part, at: number) => ReactNode,
): ReactNode =>
  parts.map((part, at) =>
    'attributes' in part ? (
      <Element key={at} {...part}>
        {part.children.length > 0 && drawNested(part.children, draw)}
      </Element>
    ) : (
      draw(part, at)
    ),
  )

type ElementProps = Pick<HtmlElement<unknown>, 'tag' | 'attributes'> & { children: ReactNode }

function Element({ tag, attributes, children }: ElementProps) {
  // `checked` and `open` count by their presence, so an empty value still means true.
  const { src = '', alt = '', href = '', checked, open, ...rest } = attributes
  switch (tag) {
    case 'img':
      return <Picture address={src} label={alt} {...rest} />
    case 'a':
      return <Link address={href}>{children}</Link>
    case 'input':
      return <input type="checkbox" checked={checked !== undefined} disabled />
    case 'br':
    case 'hr':
      return createElement(tag)
    case 'details':
      return <details open={open !== undefined}>{children}</details>
    default: {
      // React expects its own spelling of these names, unlike the HTML attributes.
      const { class: className, colspan: colSpan, rowspan: rowSpan, ...others } = rest
      return createElement(tag, { ...others, className, colSpan, rowSpan }, children || null)
    }
  }
}
