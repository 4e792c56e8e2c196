// On PostgreSQL an installation may have several servers. So in the tests there every other request goes to a second one, in
// another process: whatever a server keeps to itself shows.

import { copyFileSync, existsSync, mkdirSync, symlinkSync } from 'node:fs'
import { type IncomingMessage, request, type ServerResponse } from 'node:http'
import { join } from 'node:path'
import { inject } from 'vitest'
import { gatewaySecret } from '../accounts/keys'
import { type HousePlan, SENT, type Sent, type ServicesPlan } from './house'

declare module 'vitest' {
  export interface ProvidedContext {
    /** Port of the second process, in the runs on PostgreSQL. */
    secondServer: number
  }
}

export function copyKeys(from: string, to: string): void {
  for (const key of ['keys.json', 'gateway-key.json']) copyFileSync(join(from, key), join(to, key))
}

/** Opened there with its first request. */
export async function secondServer(firstFolder: string, plan: HousePlan | ServicesPlan, now: () => Date) {
  const port = inject('secondServer')
  const folder = join(firstFolder, 'second')
  const letters = join(firstFolder, 'letters')
  if (!existsSync(folder)) {
    mkdirSync(folder, { mode: 0o700 })
    mkdirSync(letters, { recursive: true, mode: 0o700 })
    // For its operator to look into one place.
    symlinkSync(letters, join(folder, 'letters'))
  }
  await gatewaySecret(firstFolder).read()
  copyKeys(firstFolder, folder)

  let used = false
  const headers = (more: Partial<Sent> = {}) => {
    used = true
    const sent: Sent = { folder, plan, now: now().toISOString(), ...more }
    return { [SENT]: encodeURIComponent(JSON.stringify(sent)) }
  }
  const ask = (path: string, init: RequestInit = {}) => {
    const { pathname, search } = new URL(path, 'http://127.0.0.1')
    const all = { ...Object.fromEntries(new Headers(init.headers)), ...headers() }
    return fetch(`http://127.0.0.1:${port}${pathname}${search}`, {
      ...init,
      headers: all,
      redirect: 'manual',
    })
  }
  return {
    ask,
    /** Hands over a request that has reached the first server. */
    pass(asked: IncomingMessage, response: ServerResponse) {
      const { method, url: path } = asked
      const place = { host: '127.0.0.1', port, method, path, headers: { ...asked.headers, ...headers() } }
      const passed = request(place, answer => {
        response.writeHead(answer.statusCode ?? 0, answer.rawHeaders)
        answer.pipe(response)
      })
      passed.on('error', () => response.destroy())
      response.on('close', () => passed.destroy())
      asked.pipe(passed)
    },
    async close() {
      if (!used) return
      const closed = await fetch(`http://127.0.0.1:${port}`, { headers: headers({ close: true }) })
      if (!closed.ok) throw new Error(await closed.text())
    },
  }
}
