import type { AnswerWith, OperationResult } from '../result'

/** An extension as the gallery tells of it. */
export interface GalleryExtension {
  /** "<publisher>.<name>". */
  id: string
  name: string
  displayName: string
  description: string
  publisher: string
  publisherName: string
  /** Of the newest version, as all that follows. */
  version: string
  icon?: string
  screenshots: string[]
  hasReadme: boolean
  hasChangelog: boolean
  categories: string[]
  tags: string[]
  installCount: number
  ratingCount: number
  /** From 0 to 5. */
  ratingAverage: number
  /** ISO dates; empty when they aren't known. */
  lastUpdated: string
  publishedDate: string
}

export interface InstalledExtension {
  /** "<publisher>.<name>", as its own package says; it may differ in letter case from what the gallery says. */
  id: string
  name: string
  displayName: string
  version: string
  publisher: string
  description: string
}

/** An entry that an extension adds to a menu. */
export interface ExtensionMenuItem {
  command: string
  title: string
  group?: string
  /** Where it is offered, as a condition. */
  when?: string
  extensionId: string
}

/** Extensions of the editor are data: none of their code runs. */
export interface GalleryPlace {
  address: string | null
  /** The environment names it: no other can be chosen. */
  isFixed: boolean
}

export interface ExtensionApi {
  getGallery(): Promise<GalleryPlace>
  setGallery(address: string): Promise<OperationResult>
  /** Pages count from 1. */
  search(
    query: string,
    page: number,
    pageSize: number,
  ): Promise<AnswerWith<{ extensions: GalleryExtension[]; totalCount: number }>>
  /** Null when the gallery doesn't know it. */
  find(id: string): Promise<AnswerWith<{ extension: GalleryExtension | null }>>
  /** Markdown, as the extension's author wrote it. */
  readText(id: string, kind: 'readme' | 'changelog'): Promise<AnswerWith<{ text: string }>>
  /** Answers the id under which it is installed. */
  install(id: string): Promise<AnswerWith<{ id: string }>>
  uninstall(id: string): Promise<OperationResult>
  listInstalled(): Promise<InstalledExtension[]>
  /** Of a menu such as "explorer/context". */
  getMenuContributions(menuId: string): Promise<ExtensionMenuItem[]>
}
