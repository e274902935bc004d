/*
 * Draws a small label for a file's type, judged by its name; the colour reaches the stylesheet as
 * a CSS variable, and screen readers skip it.
 */
import type { CSSProperties } from 'react'
import { fileBadgeFor } from '../../../../fileTypes/fileIcons'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import './files.css'

export function FileLangBadge({ filePath }: { filePath: string }) {
  const { label, color } = fileBadgeFor(fileNameOf(filePath), false)!
  return (
    <small className="file-badge" style={{ '--language': color } as CSSProperties} aria-hidden>
      {label}
    </small>
  )
}
