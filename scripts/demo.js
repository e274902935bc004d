// `npm run demo` opens the program with a scripted model, so that a task can be watched without a model service.
import { runBuilt } from './runBuilt.js'

await runBuilt('test/demo/index.ts')
