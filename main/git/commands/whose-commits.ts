// Tells who has made a commit. The application's own name their project; those of agents name them as committer, which stays true on
// every computer. All others are somebody's own.

import type { OwnCommit } from '../../../common/repositories'
import { type CheckoutHandle, must } from './git'
import { PRODUCT } from './identity'

const AGENT = 'agent@plovin.invalid'

/** For the programs of agents. */
export const MARKS_AGENT = { GIT_COMMITTER_NAME: PRODUCT, GIT_COMMITTER_EMAIL: AGENT }

/** Whether an agent has committed since then. The user may do so as well, meanwhile. */
export const hasAgentsCommits = async (handle: CheckoutHandle, since: string): Promise<boolean> =>
  (await must(handle, ['log', '--format=%ce', `${since}..HEAD`, '--'])).split('\n').includes(AGENT)

/**
 * Those that neither the application nor an agent has made, the newest first. A merge brings no work of its own. Whoever adds something to
 * one of the application's ("commit --amend") makes it theirs: only the author's time stays.
 */
export async function ownCommits(handle: CheckoutHandle, ...range: string[]): Promise<OwnCommit[]> {
  const format =
    '--format=%H%x00%s%x00%ce%x00%at%x00%ct%x00%(trailers:key=Plovin-Project,valueonly,separator=%x20)'
  const log = await must(handle, ['log', '--no-merges', format, ...range, '--'])
  return log.split('\n').flatMap(line => {
    const [sha = '', subject = '', committer, written, committed, project] = line.split('\0')
    const isOurs = committer === AGENT || (project && written === committed)
    return sha && !isOurs ? { sha, subject } : []
  })
}
