import type { ResultWith, OperationResult } from '../result'

/** An extension as the gallery describes it. */
export interface GalleryExtension {
  /** "<publisher>.<name>". */
  id: string
  name: string
  displayName: string
  description: string
  publisher: string
  publisherName: string
  /** The newest version. The fields below describe it. */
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
  /** ISO dates; empty when unknown. */
  lastUpdated: string
  publishedDate: string
}

export interface InstalledExtension {
  /** "<publisher>.<name>" from the extension's package. Its letter case may differ from the gallery's id. */
  id: string
  name: string
  displayName: string
  version: string
  publisher: string
  description: string
  /** It has an icon theme for files, the only kind of content that changes the editor. */
  hasFileIcons?: true
}

/** An extension's pictures for files and folders. The values are ids of `pictures`. */
export interface FileIconTheme {
  /** The paths of the pictures in the extension, by their ids. */
  pictures: Record<string, string>
  /** By exact name. */
  fileNames: Record<string, string>
  /** By ending, in lower case and without the first dot. */
  fileExtensions: Record<string, string>
  /** By the language's id. */
  languageIds: Record<string, string>
  folderNames: Record<string, string>
  folderNamesExpanded: Record<string, string>
  file?: string
  folder?: string
  folderExpanded?: string
}

/** An entry that an extension adds to a menu. */
export interface ExtensionMenuItem {
  command: string
  title: string
  group?: string
  /** The condition under which the entry is shown. */
  when?: string
  extensionId: string
}

/** The address of the extension gallery; null when there is none. */
export interface GalleryPlace {
  address: string | null
  /** The address is set by an environment variable, so the user can't change it. */
  isFixed: boolean
}

/** Extensions of the editor. Only their data, such as menu entries, is used: none of their code runs. */
export interface ExtensionApi {
  getGallery(): Promise<GalleryPlace>
  setGallery(address: string): Promise<OperationResult>
  /** Pages count from 1. */
  search(
    query: string,
    page: number,
    pageSize: number,
  ): Promise<ResultWith<{ extensions: GalleryExtension[]; totalCount: number }>>
  /** Returns null when the gallery doesn't have the extension. */
  find(id: string): Promise<ResultWith<{ extension: GalleryExtension | null }>>
  /** Markdown, as the extension's author wrote it. */
  readText(id: string, kind: 'readme' | 'changelog'): Promise<ResultWith<{ text: string }>>
  /** Returns the id under which the extension was installed. */
  install(id: string): Promise<ResultWith<{ id: string }>>
  uninstall(id: string): Promise<OperationResult>
  listInstalled(): Promise<InstalledExtension[]>
  /** Returns an extension's icon theme; null if it has none. */
  getFileIcons(id: string): Promise<FileIconTheme | null>
  /** Returns a picture of an extension as a data URL; null if there is none at the path. */
  readPicture(id: string, path: string): Promise<string | null>
  /** Returns the entries that extensions add to a menu, such as "explorer/context". */
  getMenuContributions(menuId: string): Promise<ExtensionMenuItem[]>
}
