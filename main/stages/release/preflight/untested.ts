// What others have committed after the tests goes to production along with the rest.

import { stageOfKind } from '../../../../common/stage-kinds'
import { findCheckout, lockedGit, plumbing } from '../../../git'
import { fetchNewest, hasCommit } from '../../common/deploying/commit'
import { pad2 } from '../../common/record'
import { oneLine } from '../../common/text'
import type { Stage10Memory } from '../memory'
import type { LocalCheck } from '../records'

const LONGEST = 120

/** Null: there is no such commit, or nobody can tell here. */
export async function untestedCheck(r: Stage10Memory, signal: AbortSignal): Promise<LocalCheck | null> {
  const { project, image } = r
  const stage = stageOfKind(project.stages, 'testing')
  const checkout = r.checkout ?? (await findCheckout(project.id))
  if (!stage || !checkout || !image?.commit) return null
  const { commit } = image
  // It may have been deployed from another computer.
  if (!(await hasCommit(checkout, commit))) await fetchNewest(checkout, signal)
  const commits = await lockedGit(checkout, handle =>
    plumbing.othersSince(handle, { project, stage }, commit),
  )
  const [newest, ...rest] = commits ?? []
  if (!newest) return null
  const more = rest.length ? ` and ${rest.length} more` : ''
  const detail = `“${oneLine(newest, LONGEST)}”${more} came after stage ${pad2(stage.number)} had tested the code: run its checks again, or confirm that it goes out untested.`
  return { passed: false, detail, toolId: null, asks: `untested ${commit}` }
}
