// Starts the self-hosted back end: accounts, pipeline and gateway behind one listener. The application embeds it;
// `main.ts` runs it alone for a team.

import { randomBytes } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { getRequestListener } from '@hono/node-server'
import type { KeyStore } from '../main/shell/types'
import { gatewaySecret, installationKeys } from './accounts/keys'
import { keptInFolder, type Letters, mailedBy, openedHere } from './accounts/letters'
import { anyAccount, makeLink } from './accounts/links'
import { type Addresses, front } from './front'
import type { House } from './house'
import { listen, listenAsBefore } from './http/listener'
import { type ModelServer, modelServer } from './settings'
import { openDatabase } from './storage/database'
import { lockFolder } from './storage/folder-lock'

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
  models?: ModelServer | null
  /** For a server of its own that others reach, in place of one embedded in the application. */
  team?: TeamServer
}

export interface TeamServer {
  host: string
  port: number
  /** How others reach it, without a "/" at the end. Needed where something stands in between. */
  address?: string
  mail?: { program: string; from: string }
}

export interface Services {
  addresses: Addresses
  /** Lets the very first account of a team's server be made; null once there is one. */
  firstLink: string | null
  /** Lets the requests that are under way finish. */
  close(): Promise<void>
}

/** How long a request that is under way may hold up the end of the application. */
const PATIENCE_MS = 5000
const FIRST_LINK_LASTS_MS = 24 * 60 * 60_000

export async function startServices(options: ServicesOptions): Promise<Services> {
  const { folder, team } = options
  const opened: (() => unknown)[] = []
  const close = async () => {
    for (const end of opened.splice(0).reverse()) await end()
  }
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    const lock = lockFolder(folder)
    opened.push(lock.release)
    const keys = installationKeys(folder)
    const db = await openDatabase(options.database ?? join(folder, 'data.db'))
    opened.push(() => db.destroy())

    const background = new Set<Promise<unknown>>()
    opened.push(() => Promise.all(background))

    let serve: ReturnType<typeof getRequestListener>
    const handle: typeof serve = (request, response) => serve(request, response)
    const listener = await (team ? listen(team, handle) : listenAsBefore(folder, handle))
    opened.push(() => listener.close(PATIENCE_MS))

    const house: House = {
      db,
      folder,
      keys,
      gatewaySecret: gatewaySecret(folder, options.keyStore),
      now: options.now ?? (() => new Date()),
      embedded: !team,
      address: team?.address ?? `http://${team?.host ?? '127.0.0.1'}:${listener.port}`,
      letters: lettersOf(options),
      inBackground(work) {
        const done = work
          .catch(error => console.error('[services]', error))
          .finally(() => background.delete(done))
        background.add(done)
      },
      models: options.models === undefined ? modelServer(process.env) : options.models,
    }
    // Only this process knows the address at which the first person signs in: no page on the web, and no other user
    // of this computer, can claim the new server before them.
    const secret = team ? '' : `/${randomBytes(16).toString('hex')}`
    const { app, addresses } = front(house, `/identity${secret}/v1`)
    serve = getRequestListener(app.fetch, { overrideGlobalObjects: false })

    const firstLink =
      team && !(await anyAccount(db)) ? await makeLink(house, null, FIRST_LINK_LASTS_MS) : null
    return { addresses, firstLink, close }
  } catch (error) {
    await close()
    throw error
  }
}

function lettersOf({ folder, team, openAddress }: ServicesOptions): Letters {
  if (!team) return openedHere(openAddress ?? (() => {}))
  return team.mail ? mailedBy(team.mail.program, team.mail.from) : keptInFolder(join(folder, 'letters'))
}
