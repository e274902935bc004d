import { parentOf, pathFrom } from '../../../fileTypes/paths'

export interface Segment {
  name: string
  path: string
  isFile: boolean
}

/** The way from the open folder to a file in it, or from the disk to one elsewhere. */
export function segmentsOf(path: string, folder: string): Segment[] {
  const way = pathFrom(folder, path) ?? path
  const names = way.split(/[\\/]/).filter(Boolean)
  const paths = names.map((_, index) => names.slice(index + 1).reduce(parentOf, path))
  return names.map((name, index) => ({ name, path: paths[index]!, isFile: index === names.length - 1 }))
}
