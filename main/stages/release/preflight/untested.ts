// What others have committed after the tests, or a later stage has mended, goes to production along with the rest.

import { stageOfKind } from '../../../../common/stage-kinds'
import { findCheckout, lockedGit, plumbing } from '../../../git'
import { fetchNewest, hasCommit } from '../../common/deploying/commit'
import { tellChanged } from '../../common/mended'
import { pad2 } from '../../common/record'
import { oneLine } from '../../common/text'
import type { Stage10Memory } from '../memory'
import type { LocalCheck } from '../records'

const LONGEST = 120

/** Null: there is no such commit, or nobody can tell here. */
export async function untestedCheck(record: Stage10Memory, signal: AbortSignal): Promise<LocalCheck | null> {
  const { project, image } = record
  const stage = stageOfKind(project.stages, 'testing')
  if (!stage || !image) return null
  const { commit } = image
  const asks = `untested ${commit ?? image.version}`
  const tested = `stage ${pad2(stage.number)} had tested the code: run its checks again, or confirm that it goes out untested.`
  if (stage.stale) {
    return { passed: false, detail: `Something was changed after ${tested}`, toolId: null, asks }
  }
  const checkout = record.checkout ?? (await findCheckout(project.id))
  if (!checkout || !commit) return null
  const since = () => lockedGit(checkout, handle => plumbing.othersSince(handle, { project, stage }, commit))
  let commits = (await hasCommit(checkout, commit)) ? await since() : null
  // The version may have been deployed from another computer, or tested there again.
  if (!commits || commits.length) {
    await fetchNewest(checkout, signal)
    commits = await since()
  }
  const [newest, ...rest] = commits ?? []
  if (!newest) return null
  await tellChanged(record)
  const more = rest.length ? ` and ${rest.length} more` : ''
  const detail = `“${oneLine(newest, LONGEST)}”${more} came after ${tested}`
  return { passed: false, detail, toolId: null, asks }
}
