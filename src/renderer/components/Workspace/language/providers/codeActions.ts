import type { CodeAction, Command, Diagnostic, WorkspaceEdit } from 'vscode-languageserver-protocol'
import { monaco } from '../../../CodeEditor/monaco'
import { changeFiles, versionsNow, type Versions } from '../changeFiles'
import { askAbout } from '../documents'
import { severityOf } from '../markers'
import { toServerRange } from '../positions'

const ANSWER_MS = 3000
const CHANGE_FILES = 'language.changeFiles'

monaco.editor.registerCommand(CHANGE_FILES, (_, edit: WorkspaceEdit, versions: Versions) =>
  changeFiles(edit, versions),
)

/** Only for one who asks for them: the editor itself would ask at each move of the cursor. */
export const codeActions: monaco.languages.CodeActionProvider = {
  async provideCodeActions(model, range, { markers, only, trigger }, token) {
    const none = { actions: [], dispose() {} }
    if (trigger === monaco.languages.CodeActionTriggerType.Auto) return none
    const versions = versionsNow()
    const reply = await askAbout<(CodeAction | Command)[] | null>(model, 'codeAction', {
      params: {
        range: toServerRange(range),
        context: { diagnostics: markers.map(diagnosticOf), only: only && [only], triggerKind: 1 },
      },
      timeoutMs: ANSWER_MS,
      token,
    }).catch(() => null)
    // What a server would do by a command of its own can't be done from here.
    const edits = (reply ?? []).filter((action): action is CodeAction => 'edit' in action && !!action.edit)
    const actions = edits.map(({ title, kind, isPreferred, edit }) => ({
      title,
      kind,
      isPreferred,
      command: { id: CHANGE_FILES, title, arguments: [edit, versions] },
    }))
    return { ...none, actions }
  },
}

function diagnosticOf({ message, severity, code, source, ...range }: monaco.editor.IMarkerData): Diagnostic {
  const text = typeof code === 'object' ? code.value : code
  return {
    range: toServerRange(range),
    message,
    severity: severityOf(severity),
    code: text && /^\d+$/.test(text) ? Number(text) : text, // servers know their own by the number
    source,
  }
}
