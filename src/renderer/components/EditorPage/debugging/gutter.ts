/*
 * Keeps Monaco's gutter decorations and the breakpoint list in useDebug in step, in both
 * directions. Changes of the store are drawn by drawAll, while edits of a text shift the
 * decorations, whose new lines moveWithText writes back to the store. The two sides are matched by
 * their position in the list, so a model's decoration ids must stay in the order of its file's
 * breakpoints. Lines that a shortened text can't hold are remembered separately until the text is
 * long enough again.
 */
import type { Unsubscribe } from '../../../../shared/result'
import { monaco } from '../../CodeEditor/monaco'
import { onFileTextTaken, pathOfModel } from '../tabs/models'
import { useTabs } from '../tabs/useTabs'
import { moveBreakpoints, setBreakpointLines, toggleBreakpoint, WHY_UNBOUND } from './breakpoints'
import { useDebug } from './useDebug'
import './gutter.css'

type Model = monaco.editor.ITextModel

const { GUTTER_GLYPH_MARGIN, GUTTER_LINE_NUMBERS } = monaco.editor.MouseTargetType

interface Marks {
  breakpoints: string[]
  /** The line at which the program is paused. */
  paused: string[]
}

/**
 * The decoration ids last set on each model. A model gets an entry only when it first has
 * something to draw.
 */
const marks = new Map<Model, Marks>()

/** Shows breakpoints in the gutter of all editors, and toggles them on click. */
export function showBreakpointsInGutters(): Unsubscribe {
  const listen = (editor: monaco.editor.ICodeEditor) =>
    editor.onMouseDown(({ target }) => {
      const model = editor.getModel()
      const path = model && pathOfModel(model)
      const isGutter = target.type === GUTTER_GLYPH_MARGIN || target.type === GUTTER_LINE_NUMBERS
      if (isGutter && path && target.position) void toggleBreakpoint(path, target.position.lineNumber)
    })
  // onDidCreateEditor reports only editors created later, so those that already exist are attached
  // here.
  monaco.editor.getEditors().forEach(listen)
  const widget = [
    monaco.editor.onDidCreateEditor(listen),
    monaco.editor.onWillDisposeModel((model) => marks.delete(model)),
  ]
  const stores = [
    useDebug.subscribe(drawAll),
    useTabs.subscribe(() => {
      // An edit can change the tab before it has moved the breakpoints. Drawing would put them back.
      monaco.editor.getModels().forEach(moveWithText)
      drawAll()
    }),
  ]
  const stopKeeping = onFileTextTaken(keepBreakpoints)
  return () => {
    stopKeeping()
    widget.forEach((listener) => listener.dispose())
    stores.forEach((unsubscribe) => unsubscribe())
  }
}

function drawAll(): void {
  for (const model of monaco.editor.getModels()) {
    const path = pathOfModel(model)
    if (path) draw(model, path)
  }
}

function draw(model: Model, path: string): void {
  const { breakpoints, callStack, frameId } = useDebug.getState()
  const points = breakpoints.filter(({ filePath }) => filePath === path)
  // Only the selected frame counts, so the paused line is marked in the file of that frame and not
  // in those of its callers.
  const frame = callStack.find(({ id, source }) => id === frameId && source.path === path)
  let drawn = marks.get(model)
  if (!drawn) {
    // A model with nothing to draw gets no entry and no content listener. Once it has an entry,
    // empty lists go on to deltaDecorations, which then removes the old marks.
    if (points.length === 0 && !frame) return
    drawn = { breakpoints: [], paused: [] }
    marks.set(model, drawn)
    model.onDidChangeContent(() => moveWithText(model))
  }
  // The returned ids are in the order of the decorations passed in. moveWithText relies on this to
  // pair them with the breakpoints.
  drawn.breakpoints = model.deltaDecorations(
    drawn.breakpoints,
    points.map(({ line, isBound }) => ({
      range: new monaco.Range(line, 1, line, 1),
      options: {
        isWholeLine: true,
        glyphMarginClassName: isBound === false ? 'breakpoint breakpoint-unbound' : 'breakpoint',
        glyphMarginHoverMessage: {
          value: isBound === false ? `断点没有生效：${WHY_UNBOUND}` : `断点: \`${path}:${line}\``,
        },
        stickiness: monaco.editor.TrackedRangeStickiness.NeverGrowsWhenTypingAtEdges,
      },
    })),
  )
  drawn.paused = model.deltaDecorations(
    drawn.paused,
    frame
      ? [
          {
            range: new monaco.Range(frame.line, 1, frame.line, 1),
            options: { isWholeLine: true, className: 'paused-line', glyphMarginClassName: 'paused-here' },
          },
        ]
      : [],
  )
}

function moveWithText(model: Model): void {
  const path = pathOfModel(model)
  const ids = marks.get(model)?.breakpoints ?? []
  if (!path || ids.length === 0) return
  const before = useDebug.getState().breakpoints.filter(({ filePath }) => filePath === path)
  if (before.length !== ids.length) return // the file is being renamed
  const lines = ids.flatMap((id) => model.getDecorationRange(id)?.startLineNumber ?? [])
  if (lines.join() !== before.map(({ line }) => line).join()) moveBreakpoints(path, lines)
}

/** The breakpoints of texts whose files were cut while another program is writing them anew. */
const cutOff = new WeakMap<Model, { lines: number[]; left: string }>()

const linesIn = (path: string): number[] =>
  useDebug.getState().breakpoints.flatMap(({ filePath, line }) => (filePath === path ? line : []))

/** Puts breakpoints back that were moved because their lines were missing for a while. */
function keepBreakpoints(model: Model): () => void {
  const path = pathOfModel(model)
  const kept = cutOff.get(model)
  const now = path ? linesIn(path) : []
  cutOff.delete(model)
  if (!path || now.length === 0) return () => {}
  // If the breakpoints are still as the cut left them, the lines from before the cut are used; if
  // they have changed since, the present ones count.
  const lines = kept?.left === now.join() ? kept.lines : now
  return () => {
    // With breakpoints at 10 and 40, a text of 5 lines is cut (5 < 40), so [10, 40] is kept. If
    // the next text has 50 lines, they are put back.
    const isCut = model.getLineCount() < Math.max(...lines)
    if (isCut) cutOff.set(model, { lines, left: linesIn(path).join() })
    else if (lines === kept?.lines) setBreakpointLines(path, lines)
  }
}
