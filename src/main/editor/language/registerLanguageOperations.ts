import type { Bridge } from '../../bridge/bridge'
import { DiagnosticsCache } from './DiagnosticsCache'
import { diagnoseFile } from './diagnoseFile'
import { findSymbolRangeByLsp } from './findSymbolRangeByLsp'
import { BUILTIN_LSP_SERVERS } from './languageServers'
import { LspSessions } from './LspSessions'

/** Answers `lsp.*`, and what the agent's tools ask of language servers. */
export function registerLanguageOperations(bridge: Bridge) {
  const cache = new DiagnosticsCache()
  const sessions = new LspSessions({
    onMessage(event, window) {
      cache.hear(event.message)
      bridge.send(window, 'lsp', 'onMessage', event)
    },
    onExited: (event, window) => void bridge.send(window, 'lsp', 'onExited', event),
  })
  serveSessions(bridge, sessions)
  return {
    servers: {
      findSymbolRangeByLsp,
      diagnoseFile,
      aggregateDiagnostics: (path?: string) => cache.aggregateDiagnostics(path),
    },
    end: () => sessions.stopAllSessions(),
  }
}

function serveSessions(bridge: Bridge, sessions: LspSessions): void {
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
    send: (sessionId, message) => ({ success: sessions.sendLspMessage(sessionId, message) }),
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
    async stopWorkspace(workspaceRoot) {
      await sessions.stopWorkspaceSessions(workspaceRoot, callingWindow())
      return done
    },
  })
}
