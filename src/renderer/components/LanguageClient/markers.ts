/*
 * Shows a language server's diagnostics as Monaco markers on a text model. One table maps the
 * severities in both directions, and clearing means setting an empty list.
 */
import type { Diagnostic } from 'vscode-languageserver-protocol'
import { monaco } from '../CodeEditor/monaco'
import { toEditorRange } from './positions'

/**
 * Monaco replaces the markers of one owner at a time, so markers set under other owners stay.
 */
const OWNER = 'lsp'
const { Error, Warning, Info, Hint } = monaco.MarkerSeverity
/** Indexed by the number that the protocol uses. */
const severities = [undefined, Error, Warning, Info, Hint]

/**
 * The index is the protocol's number, so Warning gives 2.
 */
export const severityOf = (marker: monaco.MarkerSeverity) =>
  severities.indexOf(marker) as Diagnostic['severity']

export function showMarkers(model: monaco.editor.ITextModel, diagnostics: readonly Diagnostic[]): void {
  monaco.editor.setModelMarkers(model, OWNER, diagnostics.map(markerOf))
}

export function clearMarkers(model: monaco.editor.ITextModel): void {
  if (!model.isDisposed()) showMarkers(model, [])
}

function markerOf({ range, message, severity = 1, source = 'LSP', code, tags }: Diagnostic) {
  return {
    ...toEditorRange(range),
    message: typeof message === 'string' ? message : message.value,
    severity: severities[severity] ?? Hint,
    source,
    code: code === undefined ? '' : String(code),
    tags,
  }
}
