/*
 * Connects the pages' `lsp.*` and `editor.*` calls to language servers. Messages from a server
 * pass through one handler, which updates the diagnostics cache and then forwards them to the
 * window. Diagnostics are therefore answered from the cache, while hovers, completions and similar
 * queries go to the session that the page names. The returned object gives the main process
 * functions that work without a page's session, and a way to stop all sessions.
 */
import type { SymbolInformation, WorkspaceSymbol } from 'vscode-languageserver-protocol'
import type { EditorPosition } from '../../../shared/hostApi/editor'
import { countDiagnostics } from '../../../shared/language/diagnostics'
import { fileUriForPath, pathFromFileUri } from '../../../shared/language/fileUri'
import { TIMED_OUT, withTimeout } from '../../base/processes/withTimeout'
import type { PartOf } from '../../../shared/hostApi/hostApi'
import type { Bridge } from '../../bridge/bridge'
import { DiagnosticsCache } from './DiagnosticsCache'
import { folderToTrust } from './askPrivateServer'
import { diagnoseFile } from './diagnoseFile'
import { findSymbolRangeByLsp } from './findSymbolRangeByLsp'
import { projectOperations } from '../project/projectOperations'
import { BUILTIN_LSP_SERVERS } from './languageServers'
import { LspSessions } from './LspSessions'
import {
  readCompletions,
  readDefinition,
  readEdits,
  readHover,
  readReferences,
  readSymbols,
} from '../../../shared/language/readReplies'

/** Registers `lsp.*` and `editor.*`. */
export function registerLanguageOperations(bridge: Bridge) {
  const cache = new DiagnosticsCache()
  const sessions = new LspSessions({
    onMessage(event, window) {
      // The cache comes first, so that a page that reacts to the event by asking for diagnostics
      // gets the new ones.
      cache.handleMessage(event.message)
      bridge.send(window, 'lsp', 'onMessage', event)
    },
    onExited: (event, window) => void bridge.send(window, 'lsp', 'onExited', event),
  })
  registerSessions(bridge, sessions)
  bridge.handle('editor', {
    ...projectOperations(),
    ...queries(sessions),
    // A URI takes precedence over a path. With either, the result is one flat list for that file;
    // with neither, the diagnostics stay grouped by file. The counts cover everything returned in
    // both cases.
    getDiagnostics({ uri, filePath }) {
      const path = uri ? pathFromFileUri(uri) : filePath
      const files = cache.aggregateDiagnostics(path)
      const all = files.flatMap(({ diagnostics }) => diagnostics)
      const counts = countDiagnostics(all)
      return path
        ? { uri: uri ?? fileUriForPath(path), diagnostics: all, counts }
        : { diagnostics: files, counts }
    },
  })
  return {
    servers: {
      findSymbolRangeByLsp,
      diagnoseFile,
      folderToTrust,
      // Wrapped in a function so that the method keeps its `this` when callers take it out of the
      // object.
      aggregateDiagnostics: (path?: string) => cache.aggregateDiagnostics(path),
    },
    end: () => sessions.stopAllSessions(),
  }
}

function registerSessions(bridge: Bridge, sessions: LspSessions): void {
  // Sessions are started for a window, which receives their events, so a call that comes from no
  // window is rejected.
  const callingWindow = () => {
    const window = bridge.callingWindow()
    if (!window) throw new Error('No active window')
    return window
  }
  const done = { success: true } as const
  bridge.handle('lsp', {
    configs: () => BUILTIN_LSP_SERVERS,
    start: (language, workspaceRoot, fileExt) =>
      sessions.startLspSession({ language, workspaceRoot, fileExt, window: callingWindow() }),
    // The result tells whether the session accepted the message; it is false once the session has
    // ended.
    send: (sessionId, message) => ({ success: sessions.sendLspMessage(sessionId, message) }),
    // Success only means that the call was passed on. Unlike `send`, the notifications for
    // opening, changing and closing don't report whether the session still exists.
    didOpen(sessionId, path, languageId, text) {
      sessions.lspDidOpen(sessionId, path, languageId, text)
      return done
    },
    didChange(sessionId, path, text, version) {
      sessions.lspDidChange(sessionId, path, text, version)
      return done
    },
    didClose(sessionId, path) {
      sessions.lspDidClose(sessionId, path)
      return done
    },
    stop: async (sessionId) => ({ success: await sessions.stopLspSession(sessionId) }),
    // The window is passed along with the folder, because several windows may have the same folder
    // open.
    async stopWorkspace(workspaceRoot) {
      await sessions.stopWorkspaceSessions(workspaceRoot, callingWindow())
      return done
    },
  })
}

/** Operations that query a language server. If it fails or takes too long, the result is empty. */
function queries(sessions: LspSessions) {
  // A rejected request becomes undefined, which the readers below turn into an empty result. Pages
  // therefore can't tell a failure from an empty answer, except for completions.
  const ask = (sessionId: string, method: string, params: unknown, timeoutMs = 10_000) =>
    sessions.lspRequest(sessionId, method, params, timeoutMs).catch(() => undefined)
  // Separates the session id, which only selects the server, from the place that is sent to it.
  const askAt = ({ sessionId, ...place }: EditorPosition, method: string, timeoutMs: number) =>
    ask(sessionId, `textDocument/${method}`, positionOf(place), timeoutMs)

  return {
    async getCompletions(at) {
      const none = readCompletions(null)
      // Checked before asking, because a failed request would look like an empty list without an
      // error.
      if (!sessions.isReady(at.sessionId)) return { ...none, error: 'Failed to send completion request' }
      // The outer limit must be the shorter one. After 10 seconds it yields the timeout error; if
      // the request's own limit of 11 seconds came first, its rejection would become undefined and
      // the page would see an empty list without a reason.
      const reply = await withTimeout(askAt(at, 'completion', 11_000), 10_000)
      return reply === TIMED_OUT ? { ...none, error: 'Completion request timed out' } : readCompletions(reply)
    },
    getHover: async (at) => readHover(await askAt(at, 'hover', 5000)),
    goToDefinition: async (at) => readDefinition(await askAt(at, 'definition', 8000)),
    goToTypeDefinition: async (at) => readDefinition(await askAt(at, 'typeDefinition', 8000)),
    // Unless the page says otherwise, the declaration is listed among the references.
    async findReferences({ sessionId, includeDeclaration = true, ...place }) {
      const params = { ...positionOf(place), context: { includeDeclaration } }
      return readReferences(await ask(sessionId, 'textDocument/references', params))
    },
    // The protocol requires both options, so a page that omits them gets two spaces.
    async formatDocument({ sessionId, uri, tabSize = 2, insertSpaces = true }) {
      const params = { textDocument: { uri }, options: { tabSize, insertSpaces } }
      return readEdits(await ask(sessionId, 'textDocument/formatting', params))
    },
    async formatRange({ sessionId, uri, range, tabSize = 2, insertSpaces = true }) {
      const params = { textDocument: { uri }, range, options: { tabSize, insertSpaces } }
      return readEdits(await ask(sessionId, 'textDocument/rangeFormatting', params))
    },
    // No limit is given, so the default of 10 seconds applies.
    getDocumentSymbols: async ({ sessionId, uri }) =>
      readSymbols(await ask(sessionId, 'textDocument/documentSymbol', { textDocument: { uri } })),
    async getWorkspaceSymbols({ sessionId, query }) {
      const reply = await ask(sessionId, 'workspace/symbol', { query })
      // A server may answer null when it finds nothing, and a failed request gives undefined; both
      // become an empty list.
      return Array.isArray(reply) ? (reply as (SymbolInformation | WorkspaceSymbol)[]) : []
    },
  } satisfies PartOf<'editor'>
}

/**
 * Lines and characters are passed on unchanged, so pages have to count them from 0 as the protocol
 * does.
 */
function positionOf({ uri, line, character }: Omit<EditorPosition, 'sessionId'>) {
  return { textDocument: { uri }, position: { line, character } }
}
