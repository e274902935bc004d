import ts from 'typescript'
import { answerRequests } from '../../../base/processes/RequestWorker'

/** The text of a script, or of a settings file that may contain comments and trailing commas. */
export interface SyntaxRequest {
  name: string
  text: string
  isSettings: boolean
}

/** Answers each request with the first error that keeps the file from loading, or an empty string. */
answerRequests(({ name, text, isSettings }: SyntaxRequest) => {
  const source = isSettings
    ? ts.parseJsonText(name, text)
    : ts.createSourceFile(`/${name}`, text, ts.ScriptTarget.Latest, false)
  const { parseDiagnostics } = source as unknown as { parseDiagnostics: ts.DiagnosticWithLocation[] }
  const fault = parseDiagnostics[0] ?? (/\.[cm]?jsx?$/.test(name) ? loadErrorOf(source) : undefined)
  if (!fault) return ''
  const { line } = source.getLineAndCharacterOfPosition(fault.start ?? 0)
  return `第 ${line + 1} 行：${ts.flattenDiagnosticMessageText(fault.messageText, ' ')}`
})

/** The compiler reports this one wrongly for fields that decorators have created. */
const privateFieldMissing = 1111

/**
 * Returns the first error in a JavaScript file that only shows when its names are resolved, such as a constant that is
 * declared twice, `await` in an ordinary function, or types.
 */
function loadErrorOf(source: ts.SourceFile): ts.Diagnostic | undefined {
  const { fileName } = source
  Object.assign(source, { checkJsDirective: undefined }) // other files, and so their types, are unknown
  const host: ts.CompilerHost = {
    getSourceFile: (name) => (name === fileName ? source : undefined),
    fileExists: (name) => name === fileName,
    readFile: () => undefined,
    writeFile: () => {},
    getDefaultLibFileName: () => 'lib.d.ts',
    getCurrentDirectory: () => '/',
    getCanonicalFileName: (name) => name,
    useCaseSensitiveFileNames: () => true,
    getNewLine: () => '\n',
  }
  const options: ts.CompilerOptions = {
    ...{ allowJs: true, noLib: true, noResolve: true, types: [], alwaysStrict: false },
    ...{ target: ts.ScriptTarget.Latest, module: ts.ModuleKind.ESNext, jsx: ts.JsxEmit.Preserve },
  }
  const program = ts.createProgram([fileName], options, host)
  const faults = [...program.getSyntacticDiagnostics(source), ...program.getSemanticDiagnostics(source)]
  return faults.find(({ code }) => code !== privateFieldMissing)
}
