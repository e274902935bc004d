// `npm start` sets up the machine and then runs the program.
import './nodeVersion.js'

// Old Node versions can't parse the modules below, nor a top-level `await`, so import them only after the version
// check.
void import('./ready.js').then(async ({ makeReady }) => {
  await makeReady()
  const { holdWhileRunning } = await import('./checkoutLock.js')
  void holdWhileRunning()
  await import('../out/main/index.js')
})
