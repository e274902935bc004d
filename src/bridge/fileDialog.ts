/*
 * Lets the user browse folders and settle on one path, inside a dialog that the caller has
 * created. Each navigation goes through `show`, which fetches a listing, and `draw`, which stores
 * it in `folder` and rebuilds the rows. A click on a row goes to `choose`, which sets `chosen`
 * and, for files, the name field. `accept` turns this state into a path through `target` and
 * answers with it. Whatever changes these values must call `update` afterwards, so that the
 * confirm button matches them.
 */
import type { DesktopApi, DialogRequest, FolderListing } from '../shared/hostApi/desktop'
import { element } from './element'

type PathRequest = Exclude<DialogRequest, { kind: 'message' | 'text' }>
type Entry = FolderListing['entries'][number]

/** A dialog to choose a file, a folder or a name to save under. The main process lists the folders. */
export class FileDialog {
  /**
   * Undefined until the first listing arrives, so the methods that read it allow for that.
   */
  private folder: FolderListing | undefined
  /**
   * The selected row's path if its type suits the request, otherwise empty. Each newly drawn
   * listing clears it.
   */
  private chosen = ''
  private toReplace = ''
  private readonly address = element('input', { type: 'text', 'aria-label': '位置', spellcheck: 'false' })
  private readonly places = element('aside', {})
  private readonly list = element('div', { class: 'host-dialog-list', role: 'listbox' })
  private readonly name = element('input', { type: 'text', 'aria-label': '名称' })
  private readonly problem = element('span', { class: 'host-dialog-error', role: 'alert' })
  private readonly confirm = element('button', { type: 'button', class: 'primary' })

  constructor(
    dialog: HTMLDialogElement,
    private readonly request: PathRequest,
    private readonly answer: (path: string | null) => void,
    private readonly desktop: DesktopApi,
  ) {
    this.confirm.textContent = request.buttonLabel
    this.name.value = request.fileName
    this.confirm.addEventListener('click', () => void this.accept())
    for (const input of [this.name, this.address]) input.addEventListener('input', () => this.update())
    onEnter(this.name, () => void this.accept())
    // In a file dialog, Enter on a file's path answers with it at once. In the other dialogs,
    // Enter only goes to the typed folder.
    onEnter(this.address, () =>
      request.kind === 'file' ? void this.accept() : void this.show(this.address.value),
    )
    const cancel = element('button', { type: 'button', onclick: () => answer(null) }, '取消')
    const create = element('button', { type: 'button', onclick: () => this.nameNewFolder() }, '新建文件夹')
    dialog.classList.add('host-dialog-files')
    dialog.append(
      this.address,
      element('div', { class: 'host-dialog-body' }, this.places, this.list),
      ...(request.kind === 'save' ? [element('label', {}, '名称', this.name)] : []),
      element('footer', {}, ...(request.canCreate ? [create] : []), this.problem, cancel, this.confirm),
    )
  }

  open(): Promise<void> {
    return this.show(this.request.startFolder)
  }

  private async show(path: string): Promise<void> {
    const folder = await this.desktop.listFolder(path)
    // The path may be that of a file. If "/a/b.txt" fails with the parent "/a", that folder is
    // listed, and if it holds an admitted b.txt, "/a" is drawn with the file chosen. Otherwise the
    // failed listing is drawn with its error.
    if (folder.error && folder.parent && this.request.kind === 'file') {
      const parent = await this.desktop.listFolder(folder.parent)
      const file = parent.entries.find((entry) => entry.path === folder.path && !entry.isFolder)
      if (file && this.isOffered(file)) {
        // Must come before `choose`, because `draw` clears `chosen` and creates the rows that
        // `choose` marks.
        this.draw(parent)
        return this.choose(file)
      }
    }
    this.draw(folder)
  }

  private draw(folder: FolderListing): void {
    this.folder = folder
    this.chosen = ''
    // `accept` and `update` take a difference between this field and the folder's path as
    // something the user typed, so the two must start out equal.
    this.address.value = folder.path
    this.problem.textContent = folder.error ?? ''
    this.places.replaceChildren(
      ...folder.places.map((place) => {
        const isHere = place.path === folder.path
        const open = () => void this.show(place.path)
        return element('button', { type: 'button', 'aria-current': isHere, onclick: open }, place.name)
      }),
    )
    const entries = folder.entries
      .filter((entry) => this.isOffered(entry))
      .map((entry) => this.drawEntry(entry))
    const empty = element('p', { class: 'host-dialog-empty' }, '这里没有可选的内容')
    this.list.replaceChildren(...this.drawParent(folder), ...(entries.length > 0 ? entries : [empty]))
    this.update()
  }

  private isOffered(entry: Entry): boolean {
    if (entry.isFolder) return true
    if (this.request.kind === 'folder') return false
    const wanted = this.request.filters.flatMap((filter) => filter.extensions)
    // "Photo.PNG" gives "png", so filters must hold lower-case extensions without a dot. For a
    // name without a dot, `lastIndexOf` gives -1 and the whole name is compared.
    const extension = entry.name.slice(entry.name.lastIndexOf('.') + 1).toLowerCase()
    return wanted.length === 0 || wanted.includes('*') || wanted.includes(extension)
  }

  private drawParent({ parent }: FolderListing): HTMLElement[] {
    if (parent === null) return []
    return [
      element(
        'button',
        { type: 'button', 'data-kind': 'up', onclick: () => void this.show(parent) },
        '上一级',
      ),
    ]
  }

  private drawEntry(entry: Entry): HTMLElement {
    const kind = entry.isFolder ? 'folder' : 'file'
    const attributes = { type: 'button', role: 'option', 'data-kind': kind, title: entry.path } as const
    const row = element('button', attributes, entry.name)
    row.addEventListener('click', () => this.choose(entry))
    row.addEventListener('dblclick', () => (entry.isFolder ? void this.show(entry.path) : void this.accept()))
    return row
  }

  private choose(entry: Entry): void {
    // A folder counts only when a folder is asked for, a file only when not. When saving, `target`
    // reads the name field instead, so clicking a file proposes its name.
    this.chosen = entry.isFolder === (this.request.kind === 'folder') ? entry.path : ''
    if (!entry.isFolder) this.name.value = entry.name
    for (const row of this.list.querySelectorAll<HTMLElement>('[role="option"]'))
      row.setAttribute('aria-selected', String(row.title === entry.path))
    this.update()
  }

  private nameNewFolder(): void {
    const input = element('input', {
      type: 'text',
      'aria-label': '新文件夹的名称',
      placeholder: '新文件夹的名称',
    })
    onEnter(input, () => void this.createFolder(input.value))
    // Leaving the field discards it. After a failed attempt it stays as long as it has the focus,
    // so the name can be corrected.
    input.addEventListener('blur', () => input.remove())
    this.list.prepend(input)
    input.focus()
  }

  private async createFolder(name: string): Promise<void> {
    if (!this.folder) return
    const made = await this.desktop.createFolder(this.folder.path, name)
    // In a folder dialog, showing the new folder also makes it the target.
    if ('path' in made) await this.show(made.path)
    else this.problem.textContent = made.error
  }

  /**
   * Returns the path that confirming would give, or '' if there is none, as after a failed
   * listing. Without a selected row, a folder dialog falls back to the folder on display.
   */
  private target(): string {
    if (this.folder?.error) return ''
    if (this.request.kind !== 'save')
      return this.chosen || (this.request.kind === 'folder' ? (this.folder?.path ?? '') : '')
    const name = this.name.value.trim()
    return name && this.folder ? joinPath(this.folder.path, name) : ''
  }

  private update(): void {
    // A typed address keeps the button enabled even without a target, because `accept` goes to
    // that address first.
    this.confirm.disabled = !this.target() && this.address.value === this.folder?.path
  }

  private async accept(): Promise<void> {
    // Use a typed path even if the user didn't press Enter.
    if (this.address.value !== this.folder?.path) await this.show(this.address.value)
    // Read only after `show` has finished, since that replaces `folder` and `chosen`. If a folder
    // was typed in a file dialog, nothing is chosen now and the dialog stays open there.
    const target = this.target()
    if (!target) return
    const isTaken = this.request.kind === 'save' && this.isNameTaken()
    // The first confirmation of a taken name stores its path and warns. The second finds the same
    // path stored and answers. A different taken path warns afresh.
    if (!isTaken || this.toReplace === target) return this.answer(target)
    this.toReplace = target
    this.problem.textContent = `已有同名文件，再次点击“${this.request.buttonLabel}”将替换它`
  }

  private isNameTaken(): boolean {
    return this.folder?.entries.some(({ name }) => name === this.name.value.trim()) ?? false
  }
}

function onEnter(input: HTMLInputElement, act: () => void): void {
  input.addEventListener('keydown', (event) => {
    // While an input method is composing, Enter accepts its text and must not act on the field.
    if (event.key !== 'Enter' || event.isComposing) return
    event.preventDefault()
    act()
  })
}

function joinPath(folder: string, name: string): string {
  // A folder containing a backslash is joined with backslashes. "/home" and "a" give "/home/a",
  // while "/" and "a" give "/a" without a doubled separator.
  const separator = folder.includes('\\') ? '\\' : '/'
  return folder.endsWith(separator) ? folder + name : folder + separator + name
}
