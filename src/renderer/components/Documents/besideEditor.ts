import { create } from 'zustand'

export interface ShownDocument {
  title: string
  /** How it looks, as far as that is known. */
  html?: string
  docxPath: string
}

/** The document that is read beside the code editor. */
export const useBesideEditor = create<{ document: ShownDocument | null }>()(() => ({ document: null }))

export const showBesideEditor = (document: ShownDocument | null): void =>
  useBesideEditor.setState({ document })
