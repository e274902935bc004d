/*
 * Manages the one agent file that can be open: reading, editing, saving, closing and deleting it.
 * The open file and its flags are in the useAgentFiles store, while the draft timer, the saved
 * version and the wanted file name are variables of this module. Opening reads the new file first,
 * then closes the old one, and only then creates a model, whose change listener validates the
 * text, updates the dirty flag and schedules a draft. Closing goes through dropFile, which undoes
 * all of that.
 */
import { validateAgentFileText } from '../../../../shared/agentFiles/agentFile'
import { settingsOf } from '../../../../shared/agentFiles/agentFileText'
import type { AgentFileContent } from '../../../../shared/hostApi/agentFiles'
import { KeyedQueue } from '../../../../shared/KeyedQueue'
import { failure } from '../../../../shared/result'
import { pathIn } from '../../../fileTypes/paths'
import { monaco } from '../../CodeEditor/monaco'
import { replaceText } from '../../CodeEditor/replaceText'
import { askToSave } from '../../controls/overlays/askToSave'
import { showToast } from '../../controls/overlays/Toast'
import { documents, lspCloseDocument, lspOpenDocument } from '../../LanguageClient/documents'
import { draftOf, keepDraft } from './drafts'
import { loadFiles, showStatus, useAgentFiles, type OpenFile } from './useAgentFiles'

/**
 * Monaco replaces markers per owner, so a name of its own keeps these errors apart from the 'lsp'
 * ones counted below.
 */
const OWN_ERRORS = 'vesk-validation'

/** The delay between typing and storing the unsaved changes. */
const DRAFT_MS = 400
let draftTimer: ReturnType<typeof setTimeout> | undefined
/** The model's version id when the file was last saved. */
let savedVersion = 0
/** The last requested file. Results for others are ignored. */
let wanted = ''

/** Opens a file instead of the current one. If that has unsaved changes, the user is asked first. */
export async function openFile(fileName: string): Promise<void> {
  // Set even if the file is already open: when the user picks B and then returns to the open A,
  // the pending result for B is ignored.
  wanted = fileName
  const isOpen = useAgentFiles.getState().open?.fileName === fileName
  useAgentFiles.setState({ isBusy: !isOpen })
  if (isOpen) return
  const result = await hostApi.agentFiles.read(fileName).catch(failure)
  if (wanted !== fileName) return
  stopReading()
  if (!result.success) return showStatus(`读取失败: ${result.error}`)
  // The old file is closed only after the new one has been read, so a failed read leaves it open.
  if (await closeFile()) show(fileName, result)
}

function stopReading(): void {
  wanted = ''
  useAgentFiles.setState({ isBusy: false })
}

function show(fileName: string, { content, current, agentsDir }: AgentFileContent): void {
  const path = pathIn(agentsDir, fileName)
  const model = monaco.editor.createModel(content, 'vesk', monaco.Uri.file(path))
  const open: OpenFile = { fileName, path, model }
  // Taken before a draft is restored, so that the restored text counts as unsaved. The alternative
  // version id returns to its earlier value on undo, so undoing all changes makes the file clean
  // again.
  savedVersion = model.getAlternativeVersionId()
  useAgentFiles.setState({ open, current, agentsDir, statusText: '' })
  model.onDidChangeContent(() => {
    check(open)
    updateDirty()
    clearTimeout(draftTimer)
    draftTimer = setTimeout(keepOpenDraft, DRAFT_MS)
  })
  check(open)
  // Runs after the listener is registered, so that the change made by the draft is validated and
  // marks the file as dirty.
  const draft = draftOf(fileName)
  if (draft !== undefined && draft !== model.getValue()) {
    replaceText(model, draft)
    showStatus('已恢复上次未保存的改动')
  }
  lspOpenDocument({
    ...open,
    id: path,
    name: fileName,
    language: 'yaml',
    folder: agentsDir,
    // Files without settings are sent as a comment, because their text would only cause errors.
    partOf: (text) => settingsOf(text) ?? '#',
  })
}

/** Closes the file. Returns false if the user cancels or saving fails. */
export async function closeFile(): Promise<boolean> {
  // Also makes openFile ignore a read that is still pending.
  stopReading()
  const { open, isDirty } = useAgentFiles.getState()
  const choice = open && isDirty ? await askToSave([open.fileName]) : 'drop'
  if (!choice) return false
  // The user may have typed while the file was being saved. It is dirty again then and has to stay
  // open.
  if (choice === 'save' && (!(await saveFile()) || useAgentFiles.getState().isDirty)) return false
  dropFile()
  return true
}

function dropFile(): void {
  const { open } = useAgentFiles.getState()
  if (!open) return
  const document = documents.get(open.path)
  if (document) lspCloseDocument(document)
  // The store lets go of the model before it is disposed, so that nobody can get a disposed model
  // from there.
  useAgentFiles.setState({ open: undefined, current: undefined, isDirty: false, errors: [], lspCount: 0 })
  clearTimeout(draftTimer)
  // Without a text this deletes the draft. Otherwise discarded changes would return when the file
  // is opened again.
  keepDraft(open.fileName)
  open.model.dispose()
}

function keepOpenDraft(): void {
  const { open, isDirty } = useAgentFiles.getState()
  // A clean file passes undefined, which deletes its draft.
  if (open) keepDraft(open.fileName, isDirty ? open.model.getValue() : undefined)
}

const saves = new KeyedQueue()

/** Saves the file. Calls run one after another, each with the latest text. Returns whether it was saved. */
export const saveFile = (): Promise<boolean> => saves.run('save', save)

async function save(): Promise<boolean> {
  const { open } = useAgentFiles.getState()
  if (!open) return false
  const { fileName, model } = open
  // Read together with the text, before waiting. If version 7 is sent and the user types on to
  // version 8, savedVersion becomes 7 and the file stays dirty.
  const sent = model.getAlternativeVersionId()
  useAgentFiles.setState({ isBusy: true })
  const result = await hostApi.agentFiles.save(fileName, model.getValue(undefined, true)).catch(failure)
  useAgentFiles.setState({ isBusy: false })
  if (!result.success) {
    showStatus(`保存失败: ${result.error}`)
    showToast(`❌ 保存失败: ${result.error}`)
    return false
  }
  // Another file may have been opened in the meantime. Its version and draft must not be touched
  // by this result.
  if (useAgentFiles.getState().open === open) {
    savedVersion = sent
    useAgentFiles.setState({ current: undefined })
    updateDirty()
    keepOpenDraft()
  }
  showStatus(`已保存 ${new Date().toLocaleTimeString('zh-CN')}`)
  void loadFiles()
  return true
}

export async function deleteFile(file: OpenFile): Promise<void> {
  const result = await hostApi.agentFiles.delete(file.fileName).catch(failure)
  if (!result.success) return showStatus(`删除失败: ${result.error}`)
  // Skips the question about unsaved changes, because the file they belong to is gone.
  if (useAgentFiles.getState().open === file) dropFile()
  showStatus('已删除文件')
  await loadFiles()
}

/** Replaces the text with the agent's current settings. The user can undo that. */
export function loadAgentSettings(): void {
  // Call this only while current is set; without it, the text is replaced by an empty one.
  const { open, current = '' } = useAgentFiles.getState()
  if (!open) return
  replaceText(open.model, current)
  useAgentFiles.setState({ current: undefined })
}

function check({ model }: OpenFile): void {
  const errors = validateAgentFileText(model.getValue())
  // Each marker spans its whole line, from column 1 to the line's end.
  const markers = errors.map(({ message, line }) => ({
    message,
    severity: monaco.MarkerSeverity.Error,
    ...{ startLineNumber: line, startColumn: 1 },
    ...{ endLineNumber: line, endColumn: model.getLineMaxColumn(line) },
  }))
  monaco.editor.setModelMarkers(model, OWN_ERRORS, markers)
  useAgentFiles.setState({ errors })
}

function updateDirty(): void {
  const { open, isDirty } = useAgentFiles.getState()
  const isDirtyNow = open !== undefined && open.model.getAlternativeVersionId() !== savedVersion
  // Runs on every change of the text, but notifies the store's subscribers only when the flag
  // flips.
  if (isDirtyNow !== isDirty) useAgentFiles.setState({ isDirty: isDirtyNow })
}

monaco.editor.onDidChangeMarkers((changed) => {
  const resource = useAgentFiles.getState().open?.model.uri
  // Also returns if no file is open. Without a resource, the query below would count the markers
  // of all files.
  if (!changed.some((uri) => uri.toString() === resource?.toString())) return
  useAgentFiles.setState({ lspCount: monaco.editor.getModelMarkers({ resource, owner: 'lsp' }).length })
})

// Stores what was typed after the draft timer last ran.
window.addEventListener('beforeunload', keepOpenDraft)
