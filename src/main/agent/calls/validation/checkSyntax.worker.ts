import { parentPort } from 'node:worker_threads'
import ts from 'typescript'

/** A script, or a settings file in which comments and trailing commas are usual. */
export interface SyntaxRequest {
  name: string
  text: string
  isSettings: boolean
}

/** The first fault, or nothing. */
parentPort!.on('message', ({ name, text, isSettings }: SyntaxRequest) => {
  const source = isSettings
    ? ts.parseJsonText(name, text)
    : ts.createSourceFile(name, text, ts.ScriptTarget.Latest, false)
  const [fault] = (source as unknown as { parseDiagnostics: ts.DiagnosticWithLocation[] }).parseDiagnostics
  if (!fault) return parentPort!.postMessage('')
  const { line } = source.getLineAndCharacterOfPosition(fault.start)
  parentPort!.postMessage(`第 ${line + 1} 行：${ts.flattenDiagnosticMessageText(fault.messageText, ' ')}`)
})
