// `npm start`: makes the machine ready and becomes the program.
import './nodeVersion.js'

// An old Node reads neither what follows nor a top-level `await`.
void import('./ready.js').then(async ({ makeReady }) => {
  await makeReady()
  const { holdWhileRunning } = await import('./checkoutLock.js')
  void holdWhileRunning()
  await import('../out/main/index.js')
})
