/*
 * Gathers what a model should know about a file and its project, and turns it into Markdown.
 * Building reads the current file from the disk and takes related files and the project's
 * structure from the index, if an indexer has been set. Formatting is a separate step that uses
 * only the finished context. Limits in both steps keep the text short.
 */
import { readdir, readFile } from 'node:fs/promises'
import { dirname, join, parse } from 'node:path'
import type {
  CodeContext,
  CodeContextRequest,
  IndexedFile,
  RelatedFile,
} from '../../../shared/language/projectIndex'
import { mainSymbolNames } from './findSymbols'
import { languageOf } from './indexFile'
import type { ProjectIndexer } from './ProjectIndexer'

const MOST_LINES = 200
const MOST_FOLDERS = 50
/**
 * More files are collected than listed: with 20 related files, the heading says 20 and 10 follow.
 */
const MOST_RELATED = 20
const MOST_LISTED = 10
const MOST_DIAGNOSTICS = 20

/** Collects information for a model that is going to work on a file. */
export class ContextBuilder {
  /**
   * Optional: without it, there are no related files, and the structure comes from the disk.
   */
  private indexer?: ProjectIndexer

  setIndexer(indexer: ProjectIndexer): void {
    this.indexer = indexer
  }

  async buildContext(request: CodeContextRequest): Promise<CodeContext> {
    const { currentFilePath, openFilePaths, workspacePath } = request
    // The fallback for a missing index knows only the direct subfolders, hence 0 files and no
    // languages. Diagnostics stay empty here, so their section appears only if a caller fills them
    // in before formatting.
    return {
      currentFile: currentFilePath ? await beginningOf(currentFilePath) : undefined,
      relatedFiles: currentFilePath ? this.relatedTo(currentFilePath) : [],
      projectStructure: this.structure() ?? {
        ...{ rootPath: workspacePath, fileCount: 0, languages: [] },
        directories: await foldersIn(workspacePath),
      },
      diagnostics: [],
      openTabs: openFilePaths,
    }
  }

  /**
   * Open tabs and the list of folders are part of the context but not of this text. The heading
   * for diagnostics gives their full number, even if fewer follow.
   */
  formatForLLM({ currentFile, relatedFiles, projectStructure, diagnostics }: CodeContext): string {
    const { rootPath, fileCount, languages } = projectStructure
    return [
      ...(currentFile ? describeFile(currentFile) : []),
      ...(relatedFiles.length > 0 ? describeRelated(relatedFiles) : []),
      ...['', `## Project: ${rootPath}`, `Files: ${fileCount}`, `Languages: ${languages.join(', ')}`],
      ...(diagnostics.length > 0 ? ['', `## Diagnostics (${diagnostics.length})`] : []),
      ...diagnostics.slice(0, MOST_DIAGNOSTICS),
    ].join('\n')
  }

  /**
   * Takes matches in the order of the index and stops at the limit, without sorting by relevance.
   * For src/a.ts, src/b.ts gets 0.8 and test/a.ts gets 0.5, but test/a.test.ts doesn't match,
   * because its name without the extension is "a.test".
   */
  private relatedTo(path: string): RelatedFile[] {
    const { dir, name } = parse(path)
    const related: RelatedFile[] = []
    for (const file of this.indexer?.getIndex().files.values() ?? []) {
      if (related.length === MOST_RELATED) break
      if (file.filePath === path) continue
      const other = parse(file.filePath)
      if (other.dir === dir) related.push(summaryOf(file, 10, 0.8))
      else if (other.name === name) related.push(summaryOf(file, 5, 0.5))
    }
    return related
  }

  private structure(): CodeContext['projectStructure'] | undefined {
    if (!this.indexer) return undefined
    const { rootPath, files, totalFiles } = this.indexer.getIndex()
    // Only folders that directly contain an indexed file appear, each of them once.
    const folders = new Set([...files.keys()].map((path) => dirname(path)))
    return {
      rootPath,
      directories: [...folders].slice(0, MOST_FOLDERS),
      fileCount: totalFiles,
      languages: [...new Set([...files.values()].map(({ language }) => language))],
    }
  }
}

const summaryOf = (
  { filePath, language, symbols }: IndexedFile,
  mostNames: number,
  relevance: number,
): RelatedFile => ({
  ...{ path: filePath, language, relevance },
  summary: symbols
    .slice(0, mostNames)
    .map(({ name }) => name)
    .join(', '),
})

/**
 * Only the content is cut. A file of 450 lines gives 200 lines of content, but a line count of 450
 * and symbols from the whole text.
 */
async function beginningOf(path: string): Promise<CodeContext['currentFile']> {
  // A file that can't be read, such as a new one that isn't saved yet, is left out instead of
  // failing the whole context.
  const text = await readFile(path, 'utf8').catch(() => undefined)
  if (text === undefined) return undefined
  const lines = text.split('\n')
  return {
    path,
    language: languageOf(path),
    content: lines.slice(0, MOST_LINES).join('\n'),
    lines: lines.length,
    symbols: mainSymbolNames(text),
  }
}

/**
 * Hidden folders and symbolic links are skipped, and a folder that can't be read counts as empty.
 */
async function foldersIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  return entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => join(folder, name))
}

function describeFile({ path, language, content, lines, symbols }: NonNullable<CodeContext['currentFile']>) {
  return [
    `## Current File: ${path}`,
    `Language: ${language} (${lines} lines)`,
    ...(symbols.length > 0 ? [`Symbols: ${symbols.join(', ')}`] : []),
    ...[`\`\`\`${language}`, content, '```'],
  ]
}

function describeRelated(files: RelatedFile[]): string[] {
  const listed = files
    .slice(0, MOST_LISTED)
    .flatMap(({ path, language, relevance, summary }) => [
      `- ${path} (${language}) [relevance: ${relevance}]`,
      ...(summary ? [`  Symbols: ${summary}`] : []),
    ])
  // The empty string puts a blank line before the heading.
  return ['', `## Related Files (${files.length})`, ...listed]
}
