/* The records of all known programs. A new one gets a line here. */
export { clouds } from './clouds'
export { act, docker } from './docker'
export { hosting } from './hosting'
export { just } from './just'
export { kubernetes } from './kubernetes'
export { make } from './make'
