import { extname } from 'node:path'
import type { Diagnostic, DiagnosticSeverity, PublishDiagnosticsParams } from 'vscode-languageserver-protocol'
import type { LspMessage } from '../../../shared/hostApi/lsp'
import { yamlPartOf } from '../../../shared/agentFiles/agentFileText'
import { fileUriForPath, pathFromFileUri } from '../../../shared/language/fileUri'
import { TIMED_OUT, withTimeout } from '../../base/processes/withTimeout'
import { askPrivateServer } from './askPrivateServer'
import { findServerProgram } from './findServerProgram'
import { serverConfigForExtension } from './languageServers'
import type { LspSession } from './LspSession'

const answerMs = 45_000
/** Servers publish diagnostics in several steps without marking the last one. */
const quietMs = 1500

/** Returns the problems that a language server finds in a text; undefined if no server has checked it. */
export async function diagnoseFile(path: string, text: string): Promise<Diagnostic[] | undefined> {
  // The server for shell scripts only reports the results of this program.
  if (serverConfigForExtension(extname(path))?.language === 'shell' && !findServerProgram('shellcheck'))
    return undefined
  const { last, onMessage } = lastPublished(path)
  return askPrivateServer({ path, text: yamlPartOf(path, text), onMessage }, async (session, { id }) => {
    if (id === 'typescript-language-server') return askTypeScript(session, path)
    const diagnostics = await withTimeout(last, answerMs)
    return diagnostics === TIMED_OUT ? undefined : diagnostics
  })
}

function lastPublished(path: string) {
  let settle: (diagnostics: Diagnostic[]) => void = () => {}
  let timer: NodeJS.Timeout | undefined
  return {
    last: new Promise<Diagnostic[]>((resolve) => (settle = resolve)),
    onMessage({ method, params }: LspMessage) {
      if (method !== 'textDocument/publishDiagnostics') return
      const { uri, diagnostics } = params as PublishDiagnosticsParams
      if (pathFromFileUri(uri) !== path) return
      clearTimeout(timer)
      timer = setTimeout(settle, quietMs, diagnostics)
    },
  }
}

/** A diagnostic in TypeScript's own format, with lines and characters counted from 1. */
interface TypeScriptDiagnostic {
  start: TypeScriptPosition
  end: TypeScriptPosition
  text: string
  code: number
  category: string
}
interface TypeScriptPosition {
  line: number
  offset: number
}

const severities: Readonly<Record<string, DiagnosticSeverity>> = { error: 1, warning: 2, message: 3 }

/**
 * Requests diagnostics from TypeScript directly, because its server first publishes an empty list before checking
 * types.
 */
async function askTypeScript(session: LspSession, path: string): Promise<Diagnostic[]> {
  const file = fileUriForPath(path)
  const replies = ['syntacticDiagnosticsSync', 'semanticDiagnosticsSync'].map((command) =>
    session.request(
      'workspace/executeCommand',
      { command: 'typescript.tsserverRequest', arguments: [command, { file }] },
      answerMs,
    ),
  )
  const found = (await Promise.all(replies)) as { body: TypeScriptDiagnostic[] }[]
  return found.flatMap(({ body }) =>
    body.map(({ start, end, text, code, category }) => ({
      range: { start: positionOf(start), end: positionOf(end) },
      message: text,
      code,
      severity: severities[category] ?? 4,
      source: 'typescript',
    })),
  )
}

function positionOf({ line, offset }: TypeScriptPosition) {
  return { line: line - 1, character: offset - 1 }
}
