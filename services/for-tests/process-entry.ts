// What runs in the process of process.ts. Everything starts while this module loads, since nothing more can be
// imported afterwards.

import { startServices } from '..'

// The server ends with the process that started it, however that ends.
process.on('disconnect', () => process.exit())
const [folder = '', database, team] = JSON.parse(process.argv[1] ?? '[]')
const { addresses } = await startServices({
  folder,
  ...(database && { database }),
  ...(team && { team: { host: '127.0.0.1', port: 0 } }),
  models: null,
})
process.send?.(addresses)
// Whatever the message is, it asks how long this process has kept a processor busy, in ms.
process.on('message', () => {
  const { user, system } = process.cpuUsage()
  process.send?.((user + system) / 1000)
})
