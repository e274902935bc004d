// `npm run bench`: measures what users wait for, in the real program.
//   npm run bench -- window search     only the measurements of these names
import { runBuilt } from './runBuilt.js'

await runBuilt('test/bench/index.ts')
