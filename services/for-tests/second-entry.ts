// What runs in the process of second.ts: one more server for each installation that a test has at the moment.

import { once } from 'node:events'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { getRequestListener } from '@hono/node-server'
import { openInstallation } from '../installation'
import { pipelineApp } from '../pipeline-app'
import { type Clock, openHouse, SENT, type Sent, tell } from './house'

interface Server {
  handle: RequestListener
  close(): Promise<void>
}

async function open({ folder, plan }: Sent, clock: Clock): Promise<Server> {
  if ('database' in plan) {
    const { house, close } = await openHouse(folder, plan, clock)
    return { handle: getRequestListener(pipelineApp(house).fetch, { overrideGlobalObjects: false }), close }
  }
  const options = {
    ...plan.options,
    folder,
    now: () => new Date(clock.now),
    openAddress: (address: string) => tell(plan.opened, address),
  }
  return openInstallation(options, plan.known)
}

const servers = new Map<string, { clock: Clock; server: Promise<Server> }>()

const listener = createServer({ keepAliveTimeout: 0 }, async (request, response) => {
  try {
    const sent: Sent = JSON.parse(decodeURIComponent(String(request.headers[SENT])))
    const clock = servers.get(sent.folder)?.clock ?? { now: new Date() }
    clock.now = new Date(sent.now)
    const { server } = servers.get(sent.folder) ?? { server: open(sent, clock) }
    if (sent.close) servers.delete(sent.folder)
    else servers.set(sent.folder, { clock, server })
    const { handle, close } = await server
    if (!sent.close) return handle(request, response)
    await close()
    response.end()
  } catch (error) {
    console.error('[second server]', error)
    response.writeHead(599).end(String(error))
  }
})
listener.listen(0, '127.0.0.1', () => process.send?.((listener.address() as AddressInfo).port))
// Loading until the test run ends, however that ends: servers import some parts when they are first asked for.
await once(process, 'disconnect')
process.exit()
