// The types that the storage shares with everything that reads and writes data.

import type { Kysely, RawBuilder, Transaction } from 'kysely'
import type { Tables } from './tables'

export type Database = Kysely<Tables>

export type Tx = Transaction<Tables>

/** What a query can run on: the database itself or a transaction that is under way. */
export type Db = Database | Tx

export type Engine = 'sqlite' | 'postgres'

/** Column types that differ between the databases. */
export interface ColumnTypes {
  engine: Engine
  /** A whole number that may be larger than two thousand million. */
  bigint: RawBuilder<unknown>
  /** For a primary key that the database counts up: rows keep the order in which they came. */
  serial: RawBuilder<unknown>
  bytes: RawBuilder<unknown>
}

export interface Migration {
  number: number
  name: string
  up(tx: Tx, types: ColumnTypes): Promise<void>
}
