import { Math as MathRun, XmlComponent, type ParagraphChild } from 'docx'
import { latexToMath } from 'docx/math'
import { plainLatex } from './plainLatex'

/** Converts LaTeX to a native Word formula. */
export function formula(latex: string): MathRun {
  return new MathRun({ children: latexToMath(plainLatex(latex)) })
}

class FormulaParagraph extends XmlComponent {
  constructor(latex: string) {
    super('m:oMathPara')
    this.root.push(formula(latex))
  }
}

/** Creates a formula on a line of its own, where Word shows sums and fractions in full size. */
export const formulaLine = (latex: string) => new FormulaParagraph(latex) as unknown as ParagraphChild
