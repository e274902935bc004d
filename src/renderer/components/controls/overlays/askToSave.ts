import { askToChoose } from './ask'

/** Asks what to do with unsaved changes before closing. Resolves with null if the files should stay open. */
export const askToSave = (names: string[]): Promise<'drop' | 'save' | null> =>
  askToChoose({
    title: names.length === 1 ? `「${names[0]}」有未保存的改动` : `${names.length} 个文件有未保存的改动`,
    message: names.length === 1 ? '关闭前要保存吗？' : `${names.join('、')}：关闭前要保存吗？`,
    choices: [
      { label: '不保存', answer: 'drop', isDanger: true },
      { label: '保存并关闭', answer: 'save' },
    ],
  })
