/*
 * Gives Monaco hover texts and signature help from the language servers. Both providers convert
 * the position, ask through requestForModel, which sends pending changes first, and convert the
 * reply to Monaco's form. A failed request is treated as an empty reply.
 */
import type { SignatureHelp } from 'vscode-languageserver-protocol'
import { readHover } from '../../../shared/language/readReplies'
import type { monaco } from '../CodeEditor/monaco'
import { requestForModel } from './documents'
import { toEditorRange, toLspPosition } from './positions'

/**
 * Only contents that equal one of these are dropped; a longer text that contains such a word is
 * kept.
 */
const NOTHING_YET = ['', 'undefined', 'loading', 'Loading...']

export const hover: monaco.languages.HoverProvider = {
  async provideHover(model, position, token) {
    const params = { position: toLspPosition(position) }
    const found = readHover(await requestForModel(model, 'hover', { params, token }).catch(() => null))
    const contents = (found?.contents ?? [])
      .filter(({ value }) => !NOTHING_YET.includes(value))
      .map(({ kind, value }) => ({ value: kind === 'markdown' ? value : asMarkdown(value) }))
    return contents.length > 0 ? { contents, range: found?.range && toEditorRange(found.range) } : null
  },
}

/**
 * Makes Markdown show plain text literally: a*b becomes a\*b, and two spaces before a line break
 * keep it from being joined with the next line.
 */
const asMarkdown = (text: string) => text.replace(/[\\`*_{}[\]()#+\-!~<>|]/g, '\\$&').replaceAll('\n', '  \n')

export const signatureHelp: monaco.languages.SignatureHelpProvider = {
  signatureHelpTriggerCharacters: ['(', ','],
  signatureHelpRetriggerCharacters: [','],
  async provideSignatureHelp(model, position, token) {
    const params = { position: toLspPosition(position) }
    const help = await requestForModel<SignatureHelp | null>(model, 'signatureHelp', { params, token }).catch(
      () => null,
    )
    if (!help) return null
    const signatures = help.signatures.map(({ label, documentation, parameters = [] }) => ({
      label,
      documentation: documented(documentation),
      parameters: parameters.map((parameter) => ({
        label: parameter.label,
        documentation: documented(parameter.documentation),
      })),
    }))
    // The protocol allows null for activeParameter, which a default here wouldn't replace, so it
    // is handled below.
    const { activeSignature = 0, activeParameter } = help
    return {
      value: { signatures, activeSignature, activeParameter: activeParameter ?? 0 },
      dispose() {},
    }
  },
}

const documented = (text: SignatureHelp['signatures'][0]['documentation'] = '') =>
  typeof text === 'string' ? text : { value: text.value }
