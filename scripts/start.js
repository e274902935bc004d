// `npm start`: makes the machine ready and becomes the program.
import { makeReady } from './ready.js'

await makeReady()
await import('../out/main/index.js')
