/*
 * Keeps the documents that language servers know in step with the tabs, the open folder and its
 * trust. Changes of tabs, settings and folder lead to updateDocuments, which compares the tabs
 * with the documents, closes what no longer matches and opens what is missing, so it can run at
 * any time. A change of folder first disconnects the former one, and no document is opened before
 * the folder is trusted.
 */
import type { LogMessageParams } from 'vscode-languageserver-protocol'
import { yamlPartOf } from '../../../../shared/agentFiles/agentFileText'
import type { LspMessageEvent } from '../../../../shared/hostApi/lsp'
import { subscribeSettings } from '../../../storage/settingsDb'
import { folderPath, useFolder } from '../folder/useFolder'
import { appendOutput } from '../panels/output'
import { modelOf } from '../tabs/models'
import { useTabs } from '../tabs/useTabs'
import {
  lspCloseDocument,
  connect,
  documents,
  documentsIn,
  lspOpenDocument,
} from '../../LanguageClient/documents'
import { registerLspProviders } from './providers/registerLspProviders'
import { forgetProblems, lspStopWorkspace } from '../../LanguageClient/servers'
import { openTargetsInTabs } from './targets'
import { askForTrust, isFolderTrusted } from '../folder/trust'

/** Connects the open files of a trusted folder to language servers, as long as the page is open. */
export function connectLanguageServers(): void {
  hostApi.lsp.onMessage(showInOutput)
  useTabs.subscribe(updateDocuments)
  subscribeSettings(updateTrust)
  useFolder.subscribe(({ folder }, { folder: before }) => {
    if (folder?.path !== before?.path) changeFolder(before?.path, folder?.path)
  })
  // The subscription reports only later changes, so a folder that is already open is handled here.
  changeFolder(undefined, folderPath())
  openTargetsInTabs()
  void registerLspProviders()
}

function showInOutput({ message: { method, params } }: LspMessageEvent): void {
  if (method === 'window/logMessage' || method === 'window/showMessage')
    appendOutput((params as LogMessageParams).message)
}

/** Tries again to start language servers that failed, for example after the user has installed one. */
export function retryFailedServers(): void {
  // The old problems go first, so that the list shows only what fails in this attempt. Documents
  // with a session keep it.
  forgetProblems()
  for (const document of documents.values()) if (!document.sessionId) connect(document)
}

function changeFolder(former: string | undefined, folder: string | undefined): void {
  if (former) disconnectFolder(former)
  // updateDocuments reads the folder and its trust anew, so an answer that comes after another
  // change of folder acts on the current one.
  if (folder) void askForTrust(folder).then(updateDocuments)
}

function disconnectFolder(folder: string): void {
  for (const document of documentsIn(folder)) lspCloseDocument(document)
  void lspStopWorkspace(folder)
  forgetProblems()
}

function updateTrust(): void {
  const folder = folderPath()
  // This runs at changes of other settings too. Without the check for documents, each of them
  // would stop the workspace of an untrusted folder again.
  if (folder && !isFolderTrusted(folder) && documentsIn(folder).length > 0) disconnectFolder(folder)
  else updateDocuments()
}

function updateDocuments(): void {
  const folder = folderPath()
  if (!folder) return
  const { tabs } = useTabs.getState()
  for (const document of documentsIn(folder)) {
    const tab = tabs.find(({ id }) => id === document.id)
    // A closed tab gives undefined here, which differs from the path, so its document is closed
    // too. A document with a new path or language is closed so that the loop below can open it
    // afresh.
    if (tab?.path !== document.path || tab.language !== document.language) lspCloseDocument(document)
  }
  if (!isFolderTrusted(folder)) return
  for (const { id, name, language, path, kind } of tabs) {
    const model = modelOf(id)
    if (path && model && kind === 'text' && !documents.has(id))
      lspOpenDocument({ id, name, language, path, model, folder, partOf: (text) => yamlPartOf(path, text) })
  }
}
