// `npm run bench` measures response times in the real program.
// `npm run bench -- window search` runs only the named measurements.
import { runBuilt } from './runBuilt.js'

await runBuilt('test/bench/index.ts')
