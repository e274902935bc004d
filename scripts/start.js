// `npm start`: makes the machine ready and becomes the program.
import './nodeVersion.js'

// An old Node reads neither what follows nor a top-level `await`.
import('./ready.js')
  .then(({ makeReady }) => makeReady())
  .then(() => import('./checkoutLock.js'))
  .then(({ holdWhileRunning }) => {
    void holdWhileRunning()
    return import('../out/main/index.js')
  })
