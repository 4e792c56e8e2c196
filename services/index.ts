// Starts the self-hosted back end: accounts, pipeline and gateway behind one listener. The application embeds it;
// `main.ts` runs it alone for a team.

import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { getRequestListener } from '@hono/node-server'
import { Hono } from 'hono'
import { installationKeys } from './accounts/keys'
import type { House } from './house'
import { listenAsBefore } from './http/listener'
import { PIPELINE_PATH, pipelineApp } from './pipeline-app'
import { openDatabase } from './storage/database'

export interface ServicesOptions {
  /** For the data, the keys and uploaded files. One installation at a time may use it. */
  folder: string
  /** Address of a PostgreSQL database. Without one, the data is a file in the folder. */
  database?: string
  now?: () => Date
}

export interface Services {
  /** By the variables that the application reads them from. */
  addresses: { PLOVIN_PIPELINE_API_URL: string }
  close(): Promise<void>
}

/** How long a request that is under way may hold up the end of the application. */
const PATIENCE_MS = 5000

export async function startServices(options: ServicesOptions): Promise<Services> {
  const { folder } = options
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const keys = installationKeys(folder)
  const db = await openDatabase(options.database ?? join(folder, 'data.db'))

  const app = new Hono()
  const listener = await listenAsBefore(
    folder,
    getRequestListener(app.fetch, { overrideGlobalObjects: false }),
  )
  const house: House = {
    db,
    folder,
    keys,
    now: options.now ?? (() => new Date()),
    embedded: true,
    address: `http://127.0.0.1:${listener.port}`,
  }
  const pipeline = pipelineApp(house)
  app.all(`${PIPELINE_PATH}/*`, c => pipeline.fetch(c.req.raw, c.env))

  return {
    addresses: { PLOVIN_PIPELINE_API_URL: house.address + PIPELINE_PATH },
    async close() {
      await listener.close(PATIENCE_MS)
      await db.destroy()
    },
  }
}
