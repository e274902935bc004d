import type { PublishDiagnosticsParams } from 'vscode-languageserver-protocol'
import type { LspMessage } from '../../../shared/hostApi/lsp'
import { fileUriForPath, pathFromFileUri } from '../../../shared/language/fileUri'
import type { monaco } from '../CodeEditor/monaco'
import { clearMarkers, showMarkers } from './markers'
import { dropRequests, handleReply, sendLspRequest, type Request } from './requests'
import { serverEnded, serverFor, startServer } from './servers'

type Model = monaco.editor.ITextModel

/** Changes are sent to the servers after a pause of this length, and before each request. */
const REST_MS = 300
/**
 * The longest text, in characters, that is sent to servers.
 * Each change sends the whole text, which blocks the page.
 */
const MAX_LENGTH = 2_000_000

interface OpenFile {
  /** An id that the caller chooses. */
  id: string
  name: string
  /** Monaco's id of the language. */
  language: string
  path: string
  model: Model
  /** The folder for which the server runs. */
  folder: string
  /** Returns the part of the text that is sent to the server. */
  partOf(text: string): string
}

/** An open file that is sent to a language server. */
export interface Document extends OpenFile {
  /** Resolves when the server has the file, or when no server is available. */
  opening: Promise<void>
  /** Undefined if no server is connected. */
  sessionId?: string
  /** The model's version that was last sent. */
  sentVersion: number
  typing?: monaco.IDisposable
  timer?: ReturnType<typeof setTimeout>
}

export const documents = new Map<Document['id'], Document>()
export const documentsIn = (folder: string) =>
  [...documents.values()].filter((document) => document.folder === folder)

hostApi.lsp.onMessage(({ message }) => handleMessage(message))
hostApi.lsp.onExited(({ sessionId }) => reconnect(sessionId))

export function lspOpenDocument(file: OpenFile): void {
  const { id, model } = file
  if (model.getValueLength() > MAX_LENGTH) return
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

/** Disconnects a document and removes its error markers. */
function disconnect(document: Document): void {
  document.sessionId = undefined
  clearMarkers(document.model)
}

/** Sends a document to its language server, if there is one. */
export function connect(document: Document): void {
  document.sessionId = undefined
  document.opening = announce(document)
}

async function announce(document: Document): Promise<void> {
  const { id, name, path, folder, model, partOf } = document
  const server = await serverFor(document.language, name)
  const sessionId = server && (await startServer(server, folder))
  // Closed while the server was starting.
  if (!sessionId || documents.get(id) !== document || model.isDisposed()) return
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

/**
 * Returns the server and URI of a model's file, after sending
 * pending changes of all files. Undefined if it has no server.
 */
export async function servedFile(model: Model): Promise<{ sessionId: string; uri: string } | undefined> {
  const document = [...documents.values()].find((open) => open.model === model)
  await document?.opening
  if (!document?.sessionId) return undefined
  for (const open of documents.values()) lspChangeDocument(open)
  return { sessionId: document.sessionId, uri: fileUriForPath(document.path) }
}

/** Sends a request about a file to its server. Returns undefined if it has none. */
export async function requestForModel<Answer>(
  model: Model,
  method: string,
  { params, ...options }: Partial<Request> = {},
): Promise<Answer | undefined> {
  const file = await servedFile(model)
  if (!file) return undefined
  const wanted = { method: `textDocument/${method}`, params: { textDocument: { uri: file.uri }, ...params } }
  return sendLspRequest<Answer>(file.sessionId, { ...options, ...wanted })
}

function handleMessage(message: LspMessage): void {
  if (message.method === undefined) return handleReply(message)
  if (message.method !== 'textDocument/publishDiagnostics') return
  const { uri, diagnostics } = message.params as PublishDiagnosticsParams
  const path = pathFromFileUri(uri)
  for (const document of documents.values())
    if (document.path === path) showMarkers(document.model, diagnostics)
}

function reconnect(sessionId: string): void {
  dropRequests(sessionId)
  const orphans = [...documents.values()].filter((document) => document.sessionId === sessionId)
  const mayStart = serverEnded(sessionId)
  for (const document of orphans) {
    if (mayStart) connect(document)
    else disconnect(document)
  }
}
