// All tables, each declared with the area that it belongs to. Times are ISO 8601 texts, JSON is kept as text, so that
// a row reads the same from both databases.

import type { AccountTables } from '../accounts/tables'
import type { DeliveryTables } from '../delivery/tables'
import type { PipelineTables } from '../pipeline/tables'
import type { TeamTables } from '../team/tables'

interface HouseTables {
  migrations: { number: number; name: string; at: string }
  /** Told by their files' names. With others, nobody could read their secrets any more. */
  installation_keys: { file: string; fingerprint: string }
  /** Answers to requests that carried an idempotency key: the same key is answered the same. */
  answers: {
    workspace_id: string
    key: string
    request: string
    /** 0: somebody works on it. */
    status: number
    body: string
    at: string
    /** Which process works on it, and until when it counts as alive without another word, by the database's clock. */
    server: string
    until: number
  }
  /** The bytes of uploaded files, on PostgreSQL: see files.ts. */
  pieces: { content_id: string; number: number; bytes: Buffer }
  /** See passing.ts. Its times are those of the servers, in ms. */
  passing: { place: string; name: string; value: string; until: number }
}

export interface Tables extends HouseTables, AccountTables, PipelineTables, DeliveryTables, TeamTables {}
