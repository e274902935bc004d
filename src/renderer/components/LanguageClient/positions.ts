/*
 * Converts positions and ranges between the protocol's counting and Monaco's, by adding or
 * subtracting 1.
 */
import type { Range } from 'vscode-languageserver-protocol'
import type { IPosition, IRange } from 'monaco-editor'

// The protocol counts lines and characters from 0, Monaco from 1.

export const toEditorRange = ({ start, end }: Range): IRange => ({
  startLineNumber: start.line + 1,
  startColumn: start.character + 1,
  endLineNumber: end.line + 1,
  endColumn: end.character + 1,
})

export const toLspRange = (range: IRange): Range => ({
  start: toLspPosition({ lineNumber: range.startLineNumber, column: range.startColumn }),
  end: toLspPosition({ lineNumber: range.endLineNumber, column: range.endColumn }),
})

export const toLspPosition = ({ lineNumber, column }: IPosition) => ({
  line: lineNumber - 1,
  character: column - 1,
})
