// What the processes that serve a test's installation share.

import { appendFileSync, existsSync, readFileSync } from 'node:fs'
import { gatewaySecret, installationKeys } from '../accounts/keys'
import type { House } from '../house'
import type { openInstallation } from '../installation'
import type { ServicesOptions } from '../options'
import { openDatabase } from '../storage/database'

export interface Clock {
  now: Date
}

/** The pipeline service alone, as `testHouse` has it. */
export interface HousePlan {
  database: string
  embedded: boolean
  /** File that takes what is sent by mail. */
  letters: string
}

/** All services, as `testServices` has them. */
export interface ServicesPlan {
  options: ServicesOptions
  known: Parameters<typeof openInstallation>[1]
  /** File that takes the addresses that the server wants opened in the browser. */
  opened: string
}

/** Goes with each request to the second process. */
export interface Sent {
  /** The folder of the server there. */
  folder: string
  plan: HousePlan | ServicesPlan
  now: string
  close?: boolean
}

export const SENT = 'x-sent'

export async function openHouse(folder: string, { database, letters, embedded }: HousePlan, clock: Clock) {
  const background: Promise<unknown>[] = []
  const house: House = {
    db: await openDatabase(database),
    folder,
    keys: installationKeys(folder),
    gatewaySecret: gatewaySecret(folder),
    now: () => new Date(clock.now),
    embedded,
    address: 'http://127.0.0.1',
    letters: { byMail: true, send: async letter => tell(letters, letter) },
    inBackground(work) {
      background.push(work)
      // A failure shows at the end, when all of this is awaited.
      work.catch(() => {})
    },
    passwordCost: 2,
    models: null,
    proxies: null,
    support: null,
  }
  return {
    house,
    async close() {
      try {
        await Promise.all(background)
      } finally {
        await house.db.destroy()
      }
    },
  }
}

/** For the test to read, whichever process it happens in. */
export const tell = (file: string, what: unknown) =>
  appendFileSync(file, `${JSON.stringify(what)}\n`, { mode: 0o600 })

export const told = (file: string) =>
  (existsSync(file) ? readFileSync(file, 'utf8') : '')
    .split('\n')
    .filter(Boolean)
    .map(line => JSON.parse(line))
