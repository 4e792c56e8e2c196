// All tables. Most are declared in the folder of their area. Times are ISO 8601 texts and JSON is kept as text, so that
// a row reads the same from both databases.

import type { AccountTables } from '../accounts/tables'
import type { DeliveryTables } from '../delivery/tables'
import type { PipelineTables } from '../pipeline/tables'
import type { TeamTables } from '../team/tables'

/** The tables of the installation as a whole, which belong to no area. */
interface HouseTables {
  migrations: { number: number; name: string; at: string }
  /**
   * Which key files the data belongs to, by their names and fingerprints. With other keys, nobody
   * could read their secrets any more.
   */
  installation_keys: { file: string; fingerprint: string }
  /** Answers to requests that carried an idempotency key: the same key is answered the same. */
  answers: {
    workspace_id: string
    key: string
    request: string
    /** The HTTP status of the answer. 0: a server still works on it. */
    status: number
    body: string
    at: string
    /** Names the process that works on the request, and the try. */
    server: string
    /** How long that process counts as alive without another sign, in ms by the database's clock. */
    until: number
  }
  /** The bytes of uploaded files, on PostgreSQL: see files.ts. */
  pieces: { content_id: string; number: number; bytes: Buffer }
  /** What is kept for a short while: see passing.ts. `until` is in ms, by the clocks of the servers. */
  passing: { place: string; name: string; value: string; until: number }
}

export interface Tables extends HouseTables, AccountTables, PipelineTables, DeliveryTables, TeamTables {}
