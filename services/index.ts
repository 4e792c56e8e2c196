// Starts the self-hosted back end: accounts, pipeline and gateway behind one listener. The application embeds it;
// `main.ts` runs it alone for a team.

import { randomBytes } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { getRequestListener } from '@hono/node-server'
import type { KeyStore } from '../main/shell/types'
import { gatewaySecret, installationKeys } from './accounts/keys'
import { openedHere } from './accounts/letters'
import { type Addresses, front } from './front'
import type { House } from './house'
import { listenAsBefore } from './http/listener'
import { openDatabase } from './storage/database'

export interface ServicesOptions {
  /** For the data, the keys and uploaded files. One installation at a time may use it. */
  folder: string
  /** Address of a PostgreSQL database. Without one, the data is a file in the folder. */
  database?: string
  now?: () => Date
  /** Opens an address in the browser of this computer: the way back in after a forgotten password. */
  openAddress?: (address: string) => unknown
  /** Closes the key that the vault depends on. Asked for when it is first needed, not at the start. */
  keyStore?: () => KeyStore
}

export interface Services {
  addresses: Addresses
  close(): Promise<void>
}

/** How long a request that is under way may hold up the end of the application. */
const PATIENCE_MS = 5000

export async function startServices(options: ServicesOptions): Promise<Services> {
  const { folder } = options
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const keys = installationKeys(folder)
  const db = await openDatabase(options.database ?? join(folder, 'data.db'))

  let serve: ReturnType<typeof getRequestListener>
  const listener = await listenAsBefore(folder, (request, response) => serve(request, response))
  const house: House = {
    db,
    folder,
    keys,
    gatewaySecret: gatewaySecret(folder, options.keyStore),
    now: options.now ?? (() => new Date()),
    embedded: true,
    address: `http://127.0.0.1:${listener.port}`,
    letters: openedHere(options.openAddress ?? (() => {})),
  }
  // Only this process knows the address at which the first person signs in: no page on the web, and no other user
  // of this computer, can claim the new server before them.
  const { app, addresses } = front(house, `/identity/${randomBytes(16).toString('hex')}/v1`)
  serve = getRequestListener(app.fetch, { overrideGlobalObjects: false })

  return {
    addresses,
    async close() {
      await listener.close(PATIENCE_MS)
      await db.destroy()
    },
  }
}
