// What all services of one installation share: its database, keys and addresses. One
// such record is called a house here.

import { createHash, randomBytes } from 'node:crypto'
import type { BlockList } from 'node:net'
import type { Letters } from './accounts/letters'
import type { ModelServer } from './gateway/models'
import type { Database } from './storage/records'
import type { Support } from './support/records'

export interface Keys {
  /** Signs the tokens that prove who asks. */
  signing: string
  /** Sent by clients with every sign-in; tells installations apart, proves nothing. */
  api: string
}

export interface House {
  db: Database
  /** Folder for files of this installation: uploaded contents, keys. */
  folder: string
  keys: Keys
  /** What the gateway keys are made from. */
  gatewaySecret: GatewaySecret
  now(): Date
  /** True when embedded in one person's application, false on a team's server, which others can reach. */
  embedded: boolean
  /** Where this installation is reached, without a "/" at the end. Addresses that clients are given begin with it. */
  address: string
  letters: Letters
  /** How much work it is to hash a password: a power of two. */
  passwordCost: number
  /** Starts work that no answer waits for. Its failure is logged, and the server ends only when it is done. */
  inBackground(work: Promise<unknown>): void
  /** Where the gateway passes requests for models on to, if anywhere. */
  models: ModelServer | null
  /**
   * The proxies that are believed when they say where a request comes from. Null: any in a private
   * network is, and of several only the last.
   */
  proxies: BlockList | null
  /** Lets colleagues look on at each other's application. Null when embedded in one: nobody else can reach it. */
  support: (() => Promise<Support>) | null
}

/** Where the listener serves the pipeline service. Its routes are written without it. */
export const PIPELINE_PATH = '/pipeline/v1'

export const pipelineAddress = (house: House) => house.address + PIPELINE_PATH

/** Where people meet the account pages. Browsers bind passkeys to a name, so never the number of this computer. */
export const portalAddress = (house: Pick<House, 'address'>) =>
  house.address.replace('//127.0.0.1', '//localhost')

const LETTERS = 'abcdefghijklmnopqrstuvwxyz0123456789'

/** For example "run_" and 20 random letters and digits. */
export function newId(prefix: string): string {
  let id = `${prefix}_`
  // 252 is the largest multiple of 36 in a byte: taking only bytes below it keeps every letter equally likely.
  while (id.length < prefix.length + 21) {
    for (const byte of randomBytes(32)) {
      if (byte < 252 && id.length < prefix.length + 21) id += LETTERS[byte % LETTERS.length]
    }
  }
  return id
}

/** A random secret that is handed out once and recognised later. Store only its hash. */
export const newSecret = () => randomBytes(32).toString('base64url')

export const hashOf = (secret: string) => createHash('sha256').update(secret).digest('hex')

export interface GatewaySecret {
  read(): Promise<string>
  /** Makes a new secret, but only when the old one can never be opened here. The old one's file is kept. */
  beginAnew(): Promise<void>
}
