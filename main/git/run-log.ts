// What git did for a run, written into the run's log, where the stage screens read it again.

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

/** By these the stage screens find things again. */
const NAMES = new Set(['action', 'branch', 'base', 'sha', 'from'])

/** Never fails: the log doesn't hold up the work that it tells of. */
export async function logGitAction(runId: string | null | undefined, entry: GitActionEntry): Promise<void> {
  if (!runId) return
  const fields = Object.entries(entry).map(([field, value]) => [
    field,
    typeof value === 'string' && NAMES.has(field) ? exact(value) : value,
  ])
  const text = PREFIX + JSON.stringify(Object.fromEntries(fields), withoutSecrets)
  await appendRunLogs(runId, [{ stream: 'system', text, ts: new Date().toISOString() }]).catch(() => {})
}
