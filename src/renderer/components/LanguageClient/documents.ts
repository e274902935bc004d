import type { PublishDiagnosticsParams } from 'vscode-languageserver-protocol'
import type { LspMessage } from '../../../shared/hostApi/lsp'
import { fileUriForPath, pathFromFileUri } from '../../../shared/language/fileUri'
import type { monaco } from '../CodeEditor/monaco'
import { clearMarkers, showMarkers } from './markers'
import { dropRequests, hearReply, sendLspRequest, type Request } from './requests'
import { serverEnded, serverFor, startServer } from './servers'

type Model = monaco.editor.ITextModel

/** Servers hear of what is typed when the keys have rested for so long, and before each question. */
const REST_MS = 300
/** Letters. Each change of a text is told by all of it, and the page waits meanwhile. */
const LONGEST = 2_000_000

interface OpenFile {
  /** By which whoever opens it knows it. */
  id: string
  name: string
  /** The editor's name for it. */
  language: string
  path: string
  model: Model
  /** The folder whose server it belongs to. */
  folder: string
  /** What of a text the server is to see. */
  partOf(text: string): string
}

/** An open file of which a server is told. */
export interface Document extends OpenFile {
  /** Settles when the server has the file, or when there is none for it. */
  opening: Promise<void>
  /** Missing where nobody serves the file. */
  sessionId?: string
  /** The model's version that the server has. */
  sentVersion: number
  typing?: monaco.IDisposable
  timer?: ReturnType<typeof setTimeout>
}

export const documents = new Map<Document['id'], Document>()
export const documentsIn = (folder: string) =>
  [...documents.values()].filter((document) => document.folder === folder)

hostApi.lsp.onMessage(({ message }) => hear(message))
hostApi.lsp.onExited(({ sessionId }) => connectAgain(sessionId))

export function lspOpenDocument(file: OpenFile): void {
  const { id, model } = file
  if (model.getValueLength() > LONGEST) return
  const document: Document = { ...file, opening: Promise.resolve(), sentVersion: 0 }
  documents.set(id, document)
  document.typing = model.onDidChangeContent(() => {
    clearTimeout(document.timer)
    document.timer = setTimeout(lspChangeDocument, REST_MS, document)
  })
  connect(document)
}

export function lspCloseDocument(document: Document): void {
  const { id, path, sessionId, typing, timer } = document
  typing?.dispose()
  clearTimeout(timer)
  documents.delete(id)
  disconnect(document)
  if (sessionId) void hostApi.lsp.didClose(sessionId, path)
}

/** What was found in it is no longer kept up. */
function disconnect(document: Document): void {
  document.sessionId = undefined
  clearMarkers(document.model)
}

/** Has a server know the file, if there is one for it. */
export function connect(document: Document): void {
  document.sessionId = undefined
  document.opening = announce(document)
}

async function announce(document: Document): Promise<void> {
  const { id, name, path, folder, model, partOf } = document
  const server = await serverFor(document.language, name)
  const sessionId = server && (await startServer(server, folder))
  if (!sessionId || documents.get(id) !== document || model.isDisposed()) return // closed meanwhile
  document.sessionId = sessionId
  document.sentVersion = model.getVersionId()
  const language = document.language === 'plaintext' ? server.language : document.language
  void hostApi.lsp.didOpen(sessionId, path, language, partOf(model.getValue()))
}

function lspChangeDocument(document: Document): void {
  const { path, model, partOf, sessionId, sentVersion } = document
  if (!sessionId || model.isDisposed() || model.getVersionId() === sentVersion) return
  document.sentVersion = model.getVersionId()
  void hostApi.lsp.didChange(sessionId, path, partOf(model.getValue()), document.sentVersion)
}

/** The model's file and its server, which then knows all open files as they stand. Undefined where there is none. */
export async function servedFile(model: Model): Promise<{ sessionId: string; uri: string } | undefined> {
  const document = [...documents.values()].find((open) => open.model === model)
  await document?.opening
  if (!document?.sessionId) return undefined
  for (const open of documents.values()) lspChangeDocument(open)
  return { sessionId: document.sessionId, uri: fileUriForPath(document.path) }
}

/** Asks the server of a file about it. */
export async function askAbout<Answer>(
  model: Model,
  method: string,
  { params, ...options }: Partial<Request> = {},
): Promise<Answer | undefined> {
  const file = await servedFile(model)
  if (!file) return undefined
  const wanted = { method: `textDocument/${method}`, params: { textDocument: { uri: file.uri }, ...params } }
  return sendLspRequest<Answer>(file.sessionId, { ...options, ...wanted })
}

function hear(message: LspMessage): void {
  if (message.method === undefined) return hearReply(message)
  if (message.method !== 'textDocument/publishDiagnostics') return
  const { uri, diagnostics } = message.params as PublishDiagnosticsParams
  const path = pathFromFileUri(uri)
  for (const document of documents.values())
    if (document.path === path) showMarkers(document.model, diagnostics)
}

function connectAgain(sessionId: string): void {
  dropRequests(sessionId)
  const orphans = [...documents.values()].filter((document) => document.sessionId === sessionId)
  const mayStart = serverEnded(sessionId)
  for (const document of orphans) {
    if (mayStart) connect(document)
    else disconnect(document)
  }
}
