import type { CSSProperties } from 'react'
import { languageBadge } from './languageBadge'
import './files.css'

export function FileLangBadge({ filePath }: { filePath: string }) {
  const { text, colour } = languageBadge(filePath)
  return (
    <small className="file-badge" style={{ '--language': colour } as CSSProperties} aria-hidden>
      {text}
    </small>
  )
}
