import { type CheckoutHandle, must } from './git'
import { sha } from './sha'

const AGENT = 'plovin-agent'

/** For the programs of agents: by this, git notes in its own log of a branch who has moved it. */
export const MARKS_AGENT = { GIT_REFLOG_ACTION: AGENT }

/** Whether one of them has committed since then. The user may do so as well, meanwhile. */
export async function hasAgentsCommits(handle: CheckoutHandle, since: string): Promise<boolean> {
  if ((await sha(handle, 'HEAD')) === since) return false
  const moves = await must(handle, [
    'log',
    '--walk-reflogs',
    '--max-count=200',
    '--format=%H %gs',
    'HEAD',
    '--',
  ])
  // Git keeps no such log here, and what isn't finished must not be merged.
  if (!moves.trim()) return true
  const lines = moves.split('\n')
  const known = lines.findIndex(line => line.startsWith(since))
  return lines.slice(0, known < 0 ? lines.length : known).some(line => line.includes(` ${AGENT}`))
}
