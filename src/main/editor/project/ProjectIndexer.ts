import { once } from 'node:events'
import { dirname } from 'node:path'
import type { IndexedFile, SymbolMatch } from '../../../shared/language/projectIndex'
import { startWorker } from '../../base/processes/startWorker'
import { indexFile } from './indexFile'

interface ProjectIndex {
  rootPath: string
  /** Files by path, in the order in which they were found. */
  files: Map<string, IndexedFile>
  /** When the index was last built; 0 if never. */
  lastIndexed: number
  totalFiles: number
  totalSymbols: number
}

/** An index of the symbols that a project's files declare. They are found by patterns, without a language server. */
export class ProjectIndexer {
  private readonly index: ProjectIndex

  constructor(rootPath: string) {
    this.index = { rootPath, files: new Map(), lastIndexed: 0, totalFiles: 0, totalSymbols: 0 }
  }

  getIndex(): ProjectIndex {
    return this.index
  }

  /** Builds the index again. A worker reads the files. */
  async buildIndex(): Promise<ProjectIndex> {
    this.index.files.clear()
    this.count()
    const worker = startWorker('indexFolder', this.index.rootPath)
    worker.on('message', (files: IndexedFile[]) => {
      for (const file of files) this.index.files.set(file.filePath, file)
    })
    await once(worker, 'exit')
    this.index.lastIndexed = Date.now()
    this.count()
    return this.index
  }

  async indexFile(path: string): Promise<IndexedFile | undefined> {
    const file = await indexFile(path)
    if (!file) return undefined
    const known = this.index.files.get(path)
    if (known?.contentHash === file.contentHash) return known
    this.index.files.set(path, file)
    this.count()
    return file
  }

  /** Returns whether the file was in the index. */
  removeFile(path: string): boolean {
    const wasKnown = this.index.files.delete(path)
    this.count()
    return wasKnown
  }

  /** Returns all symbols whose names contain the text. Case is ignored. */
  searchSymbols(query: string): SymbolMatch[] {
    const wanted = query.toLowerCase()
    return [...this.index.files.values()].flatMap((file) =>
      file.symbols
        .filter(({ name }) => name.toLowerCase().includes(wanted))
        .map((symbol) => ({ file, symbol })),
    )
  }

  getProjectSummary(): string {
    const { rootPath, files, totalFiles, totalSymbols } = this.index
    const languages = new Map<string, number>()
    for (const { language } of files.values()) languages.set(language, (languages.get(language) ?? 0) + 1)
    const counts = [...languages].sort(([, a], [, b]) => b - a)
    return [
      `Project: ${rootPath}`,
      `Files: ${totalFiles}`,
      `Symbols: ${totalSymbols}`,
      `Languages: ${counts.map(([language, count]) => `${language}: ${count} files`).join(', ')}`,
      `Directories: ${new Set([...files.keys()].map((path) => dirname(path))).size}`,
    ].join('\n')
  }

  private count(): void {
    const { files } = this.index
    this.index.totalFiles = files.size
    this.index.totalSymbols = [...files.values()].reduce((sum, { symbols }) => sum + symbols.length, 0)
  }
}
