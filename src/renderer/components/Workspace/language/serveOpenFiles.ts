/*
 * Keeps the set of documents known to language servers in step with the open tabs, the open folder
 * and the trust in it. Changes of any of these end in `followTabs` or, when a folder is left or
 * loses trust, in `leave`. Messages from the servers come in through one listener that hands out
 * replies, diagnostics and log lines. The shared state is the `documents` map, whose entries carry
 * the session they are connected to.
 */
import type { LogMessageParams, PublishDiagnosticsParams } from 'vscode-languageserver-protocol'
import type { LspMessage } from '../../../../shared/hostApi/lsp'
import { pathFromFileUri } from '../../../../shared/language/fileUri'
import { subscribeSettings } from '../../../storage/settingsDb'
import { folderPath, useFolder } from '../folder/useFolder'
import { appendOutput } from '../panels/output'
import { useTabs } from '../tabs/useTabs'
import { lspCloseDocument, connect, disconnect, documents, lspOpenDocument } from './documents'
import { showMarkers } from './markers'
import { registerLspProviders } from './providers/registerLspProviders'
import { dropRequests, hearReply } from './requests'
import { forgetProblems, serverEnded, lspStopWorkspace } from './servers'
import { openTargetsInTabs } from './targets'
import { askForTrust, trustIn } from './trust'

/** Has language servers know the open files of a trusted folder, for as long as the page lives. */
export function serveOpenFiles(): void {
  startLspListener()
  useTabs.subscribe(followTabs)
  subscribeSettings(followTrust)
  useFolder.subscribe(({ folder }, { folder: before }) => {
    if (folder?.path !== before?.path) changeFolder(before?.path, folder?.path)
  })
  // The subscriptions only report later changes, so a folder that is already open is taken up
  // here.
  changeFolder(undefined, folderPath())
  openTargetsInTabs()
  void registerLspProviders()
}

function startLspListener(): void {
  hostApi.lsp.onMessage(({ message }) => hear(message))
  hostApi.lsp.onExited(({ sessionId }) => connectAgain(sessionId))
}

/** Starts what could not be started, such as a server that was installed meanwhile. */
export function tryAgain(): void {
  forgetProblems()
  // Documents that have a session are left alone.
  for (const document of documents.values()) if (!document.sessionId) connect(document)
}

function changeFolder(former: string | undefined, folder: string | undefined): void {
  if (former) leave(former)
  // `followTabs` runs whatever the answer was, as it checks the trust itself.
  if (folder) void askForTrust(folder).then(followTabs)
}

function leave(folder: string): void {
  for (const document of documents.values()) lspCloseDocument(document)
  void lspStopWorkspace(folder)
}

function followTrust(): void {
  const folder = folderPath()
  // Without trust and with no documents left, `followTabs` is harmless: it finds nothing to close
  // and opens nothing.
  if (folder && !trustIn(folder) && documents.size > 0) leave(folder)
  else followTabs()
}

/**
 * Closes before it opens: a tab with a new path or language keeps its id, and an entry still in
 * `documents` under that id would keep it from being opened again.
 */
function followTabs(): void {
  const folder = folderPath()
  const { tabs } = useTabs.getState()
  for (const document of documents.values()) {
    const tab = tabs.find(({ id }) => id === document.id)
    // For a closed tab `tab?.path` is undefined, which differs from the document's path, so its
    // document is closed too.
    if (tab?.path !== document.path || tab.language !== document.language) lspCloseDocument(document)
  }
  if (!folder || !trustIn(folder)) return
  for (const tab of tabs)
    if (tab.path && tab.kind === 'text' && !documents.has(tab.id)) lspOpenDocument(tab, tab.path, folder)
}

function hear(message: LspMessage): void {
  // A message without a method is the answer to an earlier request.
  if (message.method === undefined) hearReply(message)
  else if (message.method === 'textDocument/publishDiagnostics') {
    const { uri, diagnostics } = message.params as PublishDiagnosticsParams
    const path = pathFromFileUri(uri)
    for (const document of documents.values())
      if (document.path === path) showMarkers(document.model, diagnostics)
  } else if (message.method === 'window/logMessage' || message.method === 'window/showMessage') {
    appendOutput((message.params as LogMessageParams).message)
  }
}

function connectAgain(sessionId: string): void {
  dropRequests(sessionId)
  // Gathered into a list first, so connecting one document can't change which others are visited.
  const orphans = [...documents.values()].filter((document) => document.sessionId === sessionId)
  const mayStart = serverEnded(sessionId)
  for (const document of orphans) {
    if (mayStart) connect(document)
    else disconnect(document)
  }
}
