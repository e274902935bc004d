import type { CodeAction, Command, Diagnostic, WorkspaceEdit } from 'vscode-languageserver-protocol'
import { monaco } from '../../../CodeEditor/monaco'
import { applyWorkspaceEdit, currentVersions, type Versions } from '../applyWorkspaceEdit'
import { requestForModel } from '../../../LanguageClient/documents'
import { severityOf } from '../../../LanguageClient/markers'
import { toLspRange } from '../../../LanguageClient/positions'

const ANSWER_MS = 3000
const APPLY_EDIT = 'language.applyWorkspaceEdit'

monaco.editor.registerCommand(
  APPLY_EDIT,
  (_, edit: WorkspaceEdit, versions: Versions) => void applyWorkspaceEdit(edit, versions),
)

/**
 * Offers code actions only when the user asks for them. Monaco
 * would otherwise request them at each move of the cursor.
 */
export const codeActions: monaco.languages.CodeActionProvider = {
  async provideCodeActions(model, range, { markers, only, trigger }, token) {
    const none = { actions: [], dispose() {} }
    if (trigger === monaco.languages.CodeActionTriggerType.Auto) return none
    const versions = currentVersions()
    const reply = await requestForModel<(CodeAction | Command)[] | null>(model, 'codeAction', {
      params: {
        range: toLspRange(range),
        context: { diagnostics: markers.map(diagnosticOf), only: only && [only], triggerKind: 1 },
      },
      timeoutMs: ANSWER_MS,
      token,
    }).catch(() => null)
    // Leave out actions that run a command on the server: they aren't supported.
    const edits = (reply ?? []).filter((action): action is CodeAction => 'edit' in action && !!action.edit)
    const actions = edits.map(({ title, kind, isPreferred, edit }) => ({
      title,
      kind,
      isPreferred,
      command: { id: APPLY_EDIT, title, arguments: [edit, versions] },
    }))
    return { ...none, actions }
  },
}

function diagnosticOf({ message, severity, code, source, ...range }: monaco.editor.IMarkerData): Diagnostic {
  const text = typeof code === 'object' ? code.value : code
  return {
    range: toLspRange(range),
    message,
    severity: severityOf(severity),
    code: text && /^\d+$/.test(text) ? Number(text) : text, // servers expect their numeric codes as numbers
    source,
  }
}
