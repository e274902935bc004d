import type { AnswerWith } from '../../shared/result'

/** What the program notes in a folder of the user's, for whoever opens it elsewhere. */
const NOTES = '.rezazevar'
const fileIn = (folder: string, name: string) => `${folder}/${NOTES}/${name}`

/** Empty when there are none. */
export async function readNotes(folder: string, name: string): Promise<string> {
  const read = await hostApi.workspace.readFile(fileIn(folder, name))
  return 'content' in read ? read.content : ''
}

export async function writeNotes(folder: string, name: string, text: string): Promise<AnswerWith> {
  const made = await hostApi.workspace.createDir(folder, NOTES)
  return made.success ? hostApi.workspace.writeFile(fileIn(folder, name), text) : made
}
