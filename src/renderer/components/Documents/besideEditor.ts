import { create } from 'zustand'

export interface ShownDocument {
  /** The file name. */
  title: string
  /** The document as HTML; if undefined, its text is read from the file. */
  html?: string
  /** The file's size when the HTML was created. */
  size?: number
  docxPath: string
}

/** The document that is shown beside the code editor. */
export const useBesideEditor = create<{ document: ShownDocument | null }>()(() => ({ document: null }))

export const showBesideEditor = (document: ShownDocument | null): void =>
  useBesideEditor.setState({ document })
