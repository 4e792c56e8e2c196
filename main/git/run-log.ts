// Writes what git did for a run into the run's log, where the stage screens read it.

import { exact, withoutSecrets } from '../core/process'
import { appendRunLogs } from '../session'

/** The order of the fields is the order in the log. */
type GitActionEntry =
  | { action: 'branch'; branch: string; base: string; sha: string | null }
  | {
      action: 'commit'
      branch: string
      sha: string
      subject: string
      pushed: boolean
      error: string | null
    }
  | { action: 'push'; branch: string; error?: string | null }
  | { action: 'merge'; branch: string; base: string; sha: string | null }
  | { action: 'land'; branch: string; sha: string | null; from: string }

const PREFIX = 'plovin:git '

/** The stage screens look branches and commits up by these fields, so no secret's value is masked in them. */
const NAMES = new Set(['action', 'branch', 'base', 'sha', 'from'])

/** Never fails: a log that can't be written is no reason to stop the work that it reports. */
export async function record(runId: string | null | undefined, entry: GitActionEntry): Promise<void> {
  if (!runId) return
  const fields = Object.entries(entry).map(([field, value]) => [
    field,
    typeof value === 'string' && NAMES.has(field) ? exact(value) : value,
  ])
  const text = PREFIX + JSON.stringify(Object.fromEntries(fields), withoutSecrets)
  await appendRunLogs(runId, [{ stream: 'system', text, ts: new Date().toISOString() }]).catch(() => {})
}
