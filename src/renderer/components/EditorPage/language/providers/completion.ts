/*
 * Translates between a language server's completions and Monaco's suggestions. The list is
 * requested first, and each suggestion keeps the server's own item, which is sent back later to
 * fetch the details of that one suggestion. Both replies are converted by suggestionOf. A failed
 * request gives an empty list or leaves the suggestion as it was, so errors don't reach Monaco.
 */
import type {
  CompletionContext,
  CompletionItem,
  CompletionList,
  CompletionTriggerKind,
} from 'vscode-languageserver-protocol'
import { readCompletion } from '../../../../../shared/language/readReplies'
import { monaco } from '../../../CodeEditor/monaco'
import { requestForModel, servedFile } from '../../../LanguageClient/documents'
import { toEditorRange, toLspPosition } from '../../../LanguageClient/positions'
import { sendLspRequest } from '../../../LanguageClient/requests'
import { toEditorEdits } from '../workspaceEdits'

const { CompletionItemKind, CompletionItemInsertTextRule } = monaco.languages

/** The names of the completion kinds, indexed by the number that the protocol uses. */
const kinds = `Text Text Method Function Constructor Field Variable Class Interface Module
  Property Unit Value Enum Keyword Snippet Color File Reference Folder
  EnumMember Constant Struct Event Operator TypeParameter`.split(/\s+/) as (keyof typeof CompletionItemKind)[]

interface Suggestion extends monaco.languages.CompletionItem {
  /** The server's own item, needed to request its documentation and imports later. */
  item: CompletionItem
  /**
   * Monaco passes only the suggestion when it asks for details, so the model has to travel with
   * it.
   */
  model: monaco.editor.ITextModel
}

export const completion: monaco.languages.CompletionItemProvider = {
  triggerCharacters: ['.', '"', "'", '/', '@', '<', ' ', ':', '-'],

  async provideCompletionItems(model, position, { triggerKind, triggerCharacter }, token) {
    // Monaco counts the trigger kinds from 0 and the protocol from 1: a trigger character is 1 in
    // Monaco and 2 for the server.
    const context = { triggerKind: (triggerKind + 1) as CompletionTriggerKind, triggerCharacter }
    let { items, isIncomplete } = await complete(model, position, context, token)
    // Read after the reply, so it includes letters typed meanwhile. If the request was made at
    // column 5 and the user has typed "le" since, the word runs from column 5 to 7, and the second
    // request asks at column 7.
    const word = model.getWordAtPosition(position)
    // The word may have been started after the trigger character,
    // while the server was working; then ask again at its end.
    if (items.length === 0 && triggerCharacter && word?.startColumn === position.column)
      ({ items, isIncomplete } = await complete(
        model,
        position.with(undefined, word.endColumn),
        { triggerKind: 1 },
        token,
      ))
    return {
      suggestions: items.map((item) => ({ ...suggestionOf(item), item, model }) satisfies Suggestion),
      incomplete: isIncomplete,
    }
  },

  async resolveCompletionItem(suggestion, token) {
    const { item, model } = suggestion as Suggestion
    const file = await servedFile(model)
    const whole =
      file &&
      (await sendLspRequest<CompletionItem | null>(file.sessionId, {
        method: 'completionItem/resolve',
        params: item,
        token,
      }).catch(() => null))
    // Without a server for the file, or after a failed request, the suggestion can still be
    // inserted as it is.
    if (!whole) return suggestion
    const { detail, documentation, additionalTextEdits } = suggestionOf(whole)
    // Takes over only what the list may have lacked. The label, inserted text and range stay as
    // the user saw them.
    return { ...suggestion, detail, documentation, additionalTextEdits }
  },
}

async function complete(
  model: monaco.editor.ITextModel,
  position: monaco.Position,
  context: CompletionContext,
  token: monaco.CancellationToken,
): Promise<Pick<CompletionList, 'items' | 'isIncomplete'>> {
  const params = { position: toLspPosition(position), context }
  const reply = await requestForModel<CompletionItem[] | CompletionList | null>(model, 'completion', {
    params,
    token,
  }).catch(() => null)
  // The protocol allows a plain array, a list object or null. An array counts as complete, so
  // Monaco filters it while the user types on, instead of requesting it again.
  return Array.isArray(reply) || !reply ? { items: reply ?? [], isIncomplete: false } : reply
}

function suggestionOf(item: CompletionItem): monaco.languages.CompletionItem {
  // A missing kind counts as 1. The protocol's numbers start at 1, so "Text" also fills the unused
  // index 0 of `kinds`, and 7 gives "Class". A number beyond the names falls back to "Text".
  const {
    kind = 1,
    detail,
    documentation,
    insertText,
    insertTextFormat,
    range,
    ...rest
  } = readCompletion(item)
  // `rest` still holds additionalTextEdits with the protocol's positions. It has to be spread
  // first, so that the converted edits below replace them.
  return {
    ...rest,
    kind: CompletionItemKind[kinds[kind] ?? 'Text'],
    detail,
    documentation: documentation && { value: documentation },
    insertText,
    insertTextRules: insertTextFormat === 2 ? CompletionItemInsertTextRule.InsertAsSnippet : undefined,
    range: range && toEditorRange(range),
    additionalTextEdits: toEditorEdits(rest.additionalTextEdits),
  } as monaco.languages.CompletionItem // without a range, Monaco replaces the word under the cursor
}
