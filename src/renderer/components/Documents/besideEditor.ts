import { create } from 'zustand'

export interface ShownDocument {
  /** The name of the file. */
  title: string
  /** How it looks, as far as that is known; without it its text is read. */
  html?: string
  /** Of the file when it looked so. */
  size?: number
  docxPath: string
}

/** The document that is read beside the code editor. */
export const useBesideEditor = create<{ document: ShownDocument | null }>()(() => ({ document: null }))

export const showBesideEditor = (document: ShownDocument | null): void =>
  useBesideEditor.setState({ document })
