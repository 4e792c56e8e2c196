// Runs the git jobs of each checkout one after another. While a stage has the folder to itself, the jobs of all others
// run in a spare work tree.

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pad2 } from '../../../common/texts'
import type { Env } from '../../core/platform'
import { getShellEnv } from '../../core/process'
import { type Checkout, repositories } from '../checkout-types'
import { takeDamageNote } from '../commands/damage'
import { askGit, type CheckoutHandle, must, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { GitError } from '../commands/git-error'
import type { PhaseTarget } from '../phase-branches/records'
import type { StageTarget } from '../stage-branches/records'
import { recoverFolderState } from './as-before'
import { recoverFromPowerCut } from './cut-off'
import { open } from './open'
import { recoverFiles } from './out-of-the-way'
import { recoverMerge } from './own-merge'
import { clearSpareWorkTree, inSpareWorkTree } from './spare-work-tree'
import { updateUsersIndex } from './users-index'
import { recoverChanges } from './with-local-changes'

/** Has a folder to itself: a stage, or one phase of it. */
type Holder = Pick<StageTarget, 'project' | 'stage'> & Partial<Pick<PhaseTarget, 'phase'>>

export interface JobOptions {
  env?: Env
  /** Whose job it is. It runs in the folder when they have that to themselves. */
  by?: Holder
  /** The job needs the folder itself: it fails while somebody else has that. */
  inFolder?: boolean
  /** The job only looks at the folder, so it runs there also while somebody else has it. */
  onlyLooks?: boolean
  /** From this job on, `by` has the folder to itself, until `releaseFolder`. */
  take?: boolean
}

/** The last job of each queue, by path. */
const queues = new Map<string, Promise<unknown>>()
/** Who has which folder to itself, by path. */
const holders = new Map<string, Holder>()

/**
 * Runs a job after all earlier ones for this path. A job must not wait for another one of the same queue: that would
 * never begin.
 */
export function serialized<T>(path: string, job: () => Promise<T>): Promise<T> {
  const outcome = (queues.get(path) ?? Promise.resolve()).then(job)
  queues.set(
    path,
    outcome.catch(() => {}),
  )
  return outcome
}

/** Runs a git job when all earlier ones of this checkout have ended. */
export const lockedGit = <T>(
  checkout: Checkout,
  job: (handle: CheckoutHandle) => Promise<T>,
  { env, by, inFolder, onlyLooks, take }: JobOptions = {},
): Promise<T> =>
  serialized(checkout.path, async () => {
    // An earlier job has found that git's own files are damaged. The repair waits while somebody has the folder to themselves.
    if (!holders.has(checkout.path) && takeDamageNote(join(checkout.path, '.git'))) {
      await repositories().cloneAnew(checkout, env ?? (await getShellEnv()))
    }

    const handle = await open(checkout, env)
    await recover(handle)

    const holder = holders.get(checkout.path)
    const isFree = !holder || (by && isSame(holder, by))
    if (inFolder && !isFree) throw new GitError(occupiedBy(holder))
    if (isFree && take && by) holders.set(checkout.path, by)
    const result = await (isFree || onlyLooks ? job(handle) : inSpareWorkTree(handle, job))
    // Notices that the job hasn't passed on are thrown, so that the user reads them.
    if (handle.notices.length) throw new GitError(handle.notices.join(' '))
    return result
  })

/** Repairs what a killed process has left. The order matters: each step needs those before it. */
async function recover(handle: CheckoutHandle): Promise<void> {
  await clearSpareWorkTree(handle)
  await recoverFromPowerCut(handle)
  await updateUsersIndex(handle)
  await recoverMerge(handle)
  await recoverChanges(handle)
  await recoverFiles(handle)
  await recoverFolderState(handle)
  await showDocuments(handle)
}

/** Whether a stage has the folder to itself. Its files may then be half-finished. */
export const isHeld = ({ path }: Checkout): boolean => holders.has(path)

export function releaseFolder({ path }: Checkout): void {
  holders.delete(path)
}

const isSame = (one: Holder, other: Holder) =>
  one.project.id === other.project.id &&
  one.stage.number === other.stage.number &&
  one.phase?.number === other.phase?.number

export const occupiedBy = ({ stage }: Holder): string =>
  `Stage ${pad2(stage.number)} is working in this checkout.`

const DOCUMENTS = '.vask'

/**
 * Adds the stages' documents to a sparse checkout, which has only some of the repository's files. Else they would
 * vanish at the next switch.
 */
async function showDocuments(handle: CheckoutHandle): Promise<void> {
  const rules = handle.sparse && (await readFile(join(handle.gitDir, 'info', 'sparse-checkout'), 'utf8'))
  if (!rules || rules.includes(`/${DOCUMENTS}/`)) return
  const isOn = async (setting: string) =>
    (await askGit(handle, ['config', '--type=bool', setting]))?.trim() === 'true'
  if (!(await isOn('core.sparseCheckout'))) return
  const folder = (await isOn('core.sparseCheckoutCone')) ? DOCUMENTS : `/${DOCUMENTS}/`
  await must(handle, ['sparse-checkout', 'add', folder], { timeoutMs: WORK_TREE_TIMEOUT_MS })
}
