// The installation behind the listener: its data, and every service that works on it.

import type { IncomingMessage } from 'node:http'
import { join } from 'node:path'
import type { Duplex } from 'node:stream'
import { getRequestListener } from '@hono/node-server'
import { gatewaySecret, mustBelongTogether } from './accounts/keys'
import {
  type Letters,
  lettersInBrowser,
  lettersInFolder,
  lettersMailedBy,
  lettersMailedOrKept,
} from './accounts/letters'
import { hasAccounts, makeLink } from './accounts/links'
import { PASSWORD_COST } from './accounts/passwords'
import { DATA_FILE, mustBeWhole } from './backup'
import { bringData } from './bring-data'
import { front } from './front'
import { modelServer } from './gateway/models'
import type { House, Keys } from './house'
import { proxiesAt } from './http/source'
import type { ServicesOptions } from './options'
import { removeDeleted } from './pipeline/deleted'
import { endSilentMends } from './pipeline/drives'
import { openDatabase } from './storage/database'
import { moveFilesToDatabase } from './storage/files'
import { privateFile } from './storage/folder'
import type { Support } from './support/records'

const FIRST_LINK_LASTS_MS = 24 * 60 * 60_000

/** `address` is where the listener is reached, and `identityPath` where people sign in. */
export async function openInstallation(
  options: ServicesOptions,
  { keys, address, identityPath }: { keys: Keys; address: string; identityPath: string },
) {
  const { folder, team } = options
  const db = await databaseOf(options)
  const gateway = gatewaySecret(folder, options.keyStore)
  if (team) {
    await mustBelongTogether(db, folder, keys, gateway).catch(async error => {
      await db.destroy()
      throw error
    })
  }

  // Opened when somebody first needs it: few servers ever do, and it keeps one more connection to the database.
  let support: Promise<Support> | undefined
  const openedSupport = () => {
    support ??= import('./support')
      .then(({ openSupport }) => openSupport(house, options.database))
      .catch(error => {
        support = undefined
        throw error
      })
    return support
  }

  const background = new Set<Promise<unknown>>()
  /** What all services of this installation share. */
  const house: House = {
    db,
    folder,
    keys,
    gatewaySecret: gateway,
    now: options.now ?? (() => new Date()),
    embedded: !team,
    address,
    letters: lettersOf(options),
    passwordCost: options.passwordCost ?? PASSWORD_COST,
    inBackground(work) {
      const finished = work
        .catch(error => console.error('[services]', error))
        .finally(() => background.delete(finished))
      background.add(finished)
    },
    models: options.models === undefined ? modelServer(process.env) : options.models,
    proxies: team?.proxies ? proxiesAt(team.proxies) : null,
    support: team ? openedSupport : null,
  }

  const closing = new AbortController()
  house.inBackground(moveFilesToDatabase(house, closing.signal))
  // From time to time until the server closes: removing what was deleted long ago, and ending the work of computers that mended something
  // and have fallen silent.
  removeDeleted(house, closing.signal)
  endSilentMends(house, closing.signal)

  return {
    handle: getRequestListener(front(house, identityPath).fetch, { overrideGlobalObjects: false }),
    /** Makes the first account of a team's server. Null once somebody has one. */
    firstLink: team && !(await hasAccounts(db)) ? await makeLink(house, null, FIRST_LINK_LASTS_MS) : null,
    /** Takes over the connection of a request that wants another protocol than HTTP. */
    upgrade(request: IncomingMessage, socket: Duplex, head: Buffer) {
      openedSupport().then(
        ({ upgrade }) => upgrade(request, socket, head),
        () => socket.destroy(),
      )
    },
    async close() {
      closing.abort()
      const opened = await support?.catch(() => null)
      await opened?.close()
      await Promise.all(background)
      await db.destroy()
    },
  }
}

/** Opens the installation's database: a file in its folder, or the PostgreSQL database that is named. */
async function databaseOf({ folder, database, team }: ServicesOptions) {
  if (!database) {
    const file = privateFile(join(folder, DATA_FILE))
    // Not in the application: with much data this takes a while, and it would start later each time.
    if (team) mustBeWhole(file)
    return openDatabase(file)
  }
  try {
    const postgres = await openDatabase(database)
    if (team) {
      await bringData(postgres, folder).catch(async error => {
        await postgres.destroy()
        throw error
      })
    }
    return postgres
  } catch (error) {
    // For a host name with several addresses, Node.js gives one error that holds those
    // of all, and no message of its own.
    const { message, code } = error as NodeJS.ErrnoException
    throw new Error(`PLOVIN_SERVICES_DATABASE: ${message || code}`, { cause: error })
  }
}

/**
 * How people get their links: in this computer's browser, by mail, or as files that the server's operator passes on.
 */
function lettersOf({ folder, team, openAddress }: ServicesOptions): Letters {
  if (!team) return lettersInBrowser(openAddress ?? (() => {}))
  const lettersFolder = join(folder, 'letters')
  if (!team.mail) return lettersInFolder(lettersFolder)
  return lettersMailedOrKept(lettersMailedBy(team.mail.program, team.mail.from), lettersFolder)
}
