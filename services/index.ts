// Starts the self-hosted back end: accounts, pipeline and gateway behind one listener. The application embeds it;
// `main.ts` runs it alone for a team.

import { randomBytes } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import type { RequestListener } from 'node:http'
import { installationKeys } from './accounts/keys'
import { addressesAt, TEAM_IDENTITY_PATH } from './addresses'
import { listen, listenAsBefore, type Upgrade } from './http/listener'
import type { ServicesOptions } from './options'
import { lockFolder } from './storage/folder'

export { modelServer } from './gateway/models'
export { setCompareWorker } from './pipeline/compare-apart'
export { copyPath } from './storage/copy'

export type Addresses = ReturnType<typeof addressesAt>

export interface Services {
  addresses: Addresses
  /** Lets the very first account of a team's server be made; null once there is one. */
  firstLink: string | null
  /** Stops the services. Requests that are under way may still finish. */
  close(): Promise<void>
}

/** How long a request that is under way may hold up the end of the application. */
const PATIENCE_MS = 5000

export async function startServices(options: ServicesOptions): Promise<Services> {
  const { ready, ...services } = await beginServices(options)
  try {
    return { ...services, firstLink: await ready }
  } catch (error) {
    await services.close()
    throw error
  }
}

/**
 * For the application, which has better things to do at its start: the addresses are there at once, the rest loads
 * meanwhile, and requests wait for it. `ready` fails when the data can't be opened.
 */
export async function beginServices(options: ServicesOptions) {
  const { folder, team } = options
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const lock = lockFolder(folder)
  try {
    const keys = installationKeys(folder)

    // The listener is there before the installation. Its first requests wait here until that is open, and the later ones
    // go to the installation directly.
    let handle: RequestListener = async (request, response) => {
      const installation = await opening.catch(() => null)
      if (installation) installation.handle(request, response)
      else response.writeHead(503).end()
    }
    const serve: RequestListener = (request, response) => handle(request, response)
    const upgrade: Upgrade = async (request, socket, head) => {
      socket.on('error', () => {})
      const installation = await opening.catch(() => null)
      if (installation) installation.upgrade(request, socket, head)
      else socket.destroy()
    }
    const listener = await (team ? listen(team, serve, upgrade) : listenAsBefore(folder, serve))

    const address = team?.address ?? `http://${team?.host ?? '127.0.0.1'}:${listener.port}`
    // Inside the application, only this process knows the address at which the first person signs in and a forgotten
    // password is replaced: no page on the web, and no other user of this computer, can claim the new server or an
    // account on it. A team's server gives out links for both.
    const identityPath = team ? TEAM_IDENTITY_PATH : `/identity/${randomBytes(16).toString('hex')}/v1`
    const opening = import('./installation').then(({ openInstallation }) =>
      openInstallation(options, { keys, address, identityPath }),
    )
    const ready = opening.then(installation => {
      handle = installation.handle
      return installation.firstLink
    })
    // A caller that doesn't wait for `ready` learns of a failure from the answers.
    ready.catch(() => {})

    return {
      addresses: addressesAt(address, identityPath, { isEmbedded: !team }),
      ready,
      async close() {
        await listener.close(PATIENCE_MS)
        await opening.then(
          installation => installation.close(),
          () => {},
        )
        lock.release()
      },
    }
  } catch (error) {
    lock.release()
    throw error
  }
}
