/*
 * Counts and orders the diagnostics of a language server, leaving the given array unchanged.
 */
import type { Diagnostic } from 'vscode-languageserver-protocol'
import type { DiagnosticCounts } from '../hostApi/editor'

/** Counts diagnostics by severity. Those without a severity aren't counted. */
export function countDiagnostics(diagnostics: readonly Diagnostic[]): DiagnosticCounts {
  const count = (wanted: number) => diagnostics.filter(({ severity }) => severity === wanted).length
  return { errors: count(1), warnings: count(2), infos: count(3), hints: count(4) }
}

export function worstFirst(diagnostics: readonly Diagnostic[]): Diagnostic[] {
  // A missing severity ranks as 5, after hints with 4. The sort is stable, so equal severities
  // keep their order.
  return diagnostics.toSorted((a, b) => (a.severity ?? 5) - (b.severity ?? 5))
}
