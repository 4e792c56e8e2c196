// One git job at a time for each checkout, in the order in which they were handed in. While somebody has the folder to
// itself, everybody else's jobs go on beside it.

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pad2 } from '../../../common/texts'
import type { Env } from '../../core/platform'
import { getShellEnv } from '../../core/process'
import { type Checkout, repositories } from '../checkout-types'
import { takeDamageNote } from '../commands/damage'
import { askGit, type CheckoutHandle, gitOrThrow, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { GitError } from '../commands/git-error'
import type { PhaseTarget } from '../phase-branches/records'
import type { StageTarget } from '../stage-branches/records'
import { recoverFolderState } from './as-before'
import { recoverFromPowerCut } from './cut-off'
import { openCheckout } from './open'
import { recoverFiles } from './out-of-the-way'
import { recoverMerge } from './own-merge'
import { clearSpareWorkTree, inSpareWorkTree } from './spare-work-tree'
import { recoverChanges } from './with-local-changes'

/** Who has a folder to itself: a stage, or one phase of it. */
type Holder = Pick<StageTarget, 'project' | 'stage'> & Partial<Pick<PhaseTarget, 'phase'>>

export interface JobOptions {
  env?: Env
  /** Whose job it is: whoever has the folder works in it, also in many small jobs. */
  by?: Holder
  /** The job makes no sense elsewhere: it fails while somebody else has the folder. */
  inFolder?: boolean
  /** From this job on the folder belongs to who asks. */
  take?: boolean
}

const queues = new Map<string, Promise<unknown>>()
const holders = new Map<string, Holder>()

/** A job must not hand another one to its own queue: that one would wait for it. */
export function serialized<T>(path: string, job: () => Promise<T>): Promise<T> {
  const outcome = (queues.get(path) ?? Promise.resolve()).then(job)
  queues.set(
    path,
    outcome.catch(() => {}),
  )
  return outcome
}

export const lockedGit = <T>(
  checkout: Checkout,
  job: (handle: CheckoutHandle) => Promise<T>,
  { env, by, inFolder, take }: JobOptions = {},
): Promise<T> =>
  serialized(checkout.path, async () => {
    if (!holders.has(checkout.path) && takeDamageNote(join(checkout.path, '.git'))) {
      await repositories().cloneAnew(checkout, env ?? (await getShellEnv()))
    }
    const handle = await openCheckout(checkout, env)
    await recover(handle)
    const holder = holders.get(checkout.path)
    const free = !holder || (by && isSame(holder, by))
    if (inFolder && !free) throw new GitError(occupiedBy(holder))
    if (free && take && by) holders.set(checkout.path, by)
    const done = await (free ? job(handle) : inSpareWorkTree(handle, job))
    // Who doesn't pass it on themselves hears of it like this.
    if (handle.notices.length) throw new GitError(handle.notices.join(' '))
    return done
  })

/** What a process left that was killed, in the order in which it may have come about. */
async function recover(handle: CheckoutHandle): Promise<void> {
  await clearSpareWorkTree(handle)
  await recoverFromPowerCut(handle)
  await recoverMerge(handle)
  await recoverChanges(handle)
  await recoverFiles(handle)
  await recoverFolderState(handle)
  await showDocuments(handle)
}

/** Somebody works in the folder: what is in it may be half of something. */
export const isHeld = ({ path }: Checkout): boolean => holders.has(path)

/** Gives the folder back. */
export const releaseFolder = ({ path }: Checkout): unknown => holders.delete(path)

const isSame = (a: Holder, b: Holder) =>
  a.project.id === b.project.id && a.stage.number === b.stage.number && a.phase?.number === b.phase?.number

export const occupiedBy = ({ stage }: Holder): string =>
  `Stage ${pad2(stage.number)} is working in this checkout.`

const DOCUMENTS = '.vask'

/** In a checkout that has only some of the repository's files, the stages' documents would vanish at the next switch. */
async function showDocuments(handle: CheckoutHandle): Promise<void> {
  const shown = handle.sparse && (await readFile(join(handle.gitDir, 'info', 'sparse-checkout'), 'utf8'))
  if (!shown || shown.includes(`/${DOCUMENTS}/`)) return
  const isOn = async (setting: string) =>
    (await askGit(handle, ['config', '--type=bool', setting]))?.trim() === 'true'
  if (!(await isOn('core.sparseCheckout'))) return
  const folder = (await isOn('core.sparseCheckoutCone')) ? DOCUMENTS : `/${DOCUMENTS}/`
  await gitOrThrow(handle, ['sparse-checkout', 'add', folder], { timeoutMs: WORK_TREE_TIMEOUT_MS })
}
