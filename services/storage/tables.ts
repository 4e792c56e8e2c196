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
  answers: { workspace_id: string; key: string; request: string; status: number; body: string; at: string }
}

export interface Tables extends HouseTables, AccountTables, PipelineTables, DeliveryTables, TeamTables {}
