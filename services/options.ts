// What the services are started with.

import type { KeyStore } from '../main/shell/types'
import type { ModelServer } from './gateway/models'

export interface ServicesOptions {
  /** Holds the data, the keys and uploaded files. One installation at a time may use it. */
  folder: string
  /** Address of a PostgreSQL database. Without one, the data is a file in the folder. */
  database?: string
  /** Lets tests set the clock. */
  now?: () => Date
  /** How much work it is to hash a password: a power of two. A low one lets tests sign in quickly. */
  passwordCost?: number
  /** Opens an address in the browser of this computer: the way back in after a forgotten password. */
  openAddress?: (address: string) => unknown
  /** Encrypts the key that the vault depends on. Called when it is first needed, not at the start. */
  keyStore?: () => KeyStore
  /** The server with AI models. Undefined: the one that the environment names. Null: none. */
  models?: ModelServer | null
  /** Set for a team's server, which others reach. Without it, the services are embedded in the application. */
  team?: TeamServer
}

interface TeamServer {
  host: string
  port: number
  /** How others reach the server, without a "/" at the end. Needed where it isn't reached by its own host and port. */
  address?: string
  mail?: { program: string; from: string }
  /** Addresses and networks of the proxies in front of the server. */
  proxies?: string[]
}
