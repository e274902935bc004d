/** A file that the user has chosen in a dialog. */
interface ChosenFile {
  path: string
  name: string
}

export interface FileApi {
  open(): Promise<ChosenFile | null>
  saveAs(content: string, name?: string): Promise<(ChosenFile & { version: string }) | null>
}
