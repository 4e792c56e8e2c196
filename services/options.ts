// What the services are started with.

import type { KeyStore } from '../main/shell/types'
import type { ModelServer } from './gateway/models'

export interface ServicesOptions {
  /** For the data, the keys and uploaded files. One installation at a time may use it. */
  folder: string
  /** Address of a PostgreSQL database. Without one, the data is a file in the folder. */
  database?: string
  now?: () => Date
  /** A low one lets tests sign in quickly; a power of two. */
  passwordCost?: number
  /** Opens an address in the browser of this computer: the way back in after a forgotten password. */
  openAddress?: (address: string) => unknown
  /** Closes the key that the vault depends on. Asked for when it is first needed, not at the start. */
  keyStore?: () => KeyStore
  models?: ModelServer | null
  /** For a server of its own that others reach, in place of one embedded in the application. */
  team?: TeamServer
}

interface TeamServer {
  host: string
  port: number
  /** How others reach it, without a "/" at the end. Needed where something stands in between. */
  address?: string
  mail?: { program: string; from: string }
  /** Addresses and networks of the proxies in front of it. */
  proxies?: string[]
}
