import ts from 'typescript'
import { answerRequests } from '../../../base/processes/RequestWorker'

/** The text of a script, or of a settings file that may contain comments and trailing commas. */
export interface SyntaxRequest {
  name: string
  text: string
  isSettings: boolean
}

/** Answers each request with the first syntax error, or an empty string. */
answerRequests(({ name, text, isSettings }: SyntaxRequest) => {
  const source = isSettings
    ? ts.parseJsonText(name, text)
    : ts.createSourceFile(name, text, ts.ScriptTarget.Latest, false)
  const [fault] = (source as unknown as { parseDiagnostics: ts.DiagnosticWithLocation[] }).parseDiagnostics
  if (!fault) return ''
  const { line } = source.getLineAndCharacterOfPosition(fault.start)
  return `第 ${line + 1} 行：${ts.flattenDiagnosticMessageText(fault.messageText, ' ')}`
})
