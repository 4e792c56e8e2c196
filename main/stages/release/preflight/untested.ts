// Checks whether the version has code that was never tested: others may have committed after the tests, and later stages may have mended
// something. All of that would go to production.

import { stageOfKind } from '../../../../common/stage-kinds'
import { findCheckout, lockedGit, plumbing } from '../../../git'
import { fetchNewest, hasCommit } from '../../common/deploying/commit'
import { tellChanged } from '../../common/mended'
import { pad2 } from '../../common/record'
import { oneLine } from '../../common/text'
import type { Stage10Memory } from '../memory'
import type { LocalCheck } from '../records'

/** In characters, of a commit's subject. */
const LONGEST_SUBJECT = 120

/** Null: all of it was tested, or this computer can't tell. */
export async function untestedCheck(record: Stage10Memory, signal: AbortSignal): Promise<LocalCheck | null> {
  const { project, image } = record
  const stage = stageOfKind(project.stages, 'testing')
  if (!stage || !image) return null
  const { commit } = image
  /** Stands for what people confirm when the version is to go out untested. For another version, they are asked again. */
  const asks = `untested ${commit ?? image.version}`
  const testedText = `stage ${pad2(stage.number)} had tested the code.`
  const advice = 'Run its checks again, or confirm that it goes out untested.'
  if (stage.stale) {
    return { passed: false, detail: `Something was changed after ${testedText}`, advice, toolId: null, asks }
  }

  const checkout = record.checkout ?? (await findCheckout(project.id))
  if (!checkout || !commit) return null
  const readCommitsSince = () =>
    lockedGit(checkout, handle => plumbing.othersSince(handle, { project, stage }, commit))
  let commits = (await hasCommit(checkout, commit)) ? await readCommitsSince() : null
  // The version may have been deployed from another computer, or tested there again.
  if (!commits || commits.length) {
    await fetchNewest(checkout, signal)
    commits = await readCommitsSince()
  }

  const [newest, ...others] = commits ?? []
  if (!newest) return null
  // Until the service knows, it refuses to run the tests again.
  await tellChanged(record)
  const more = others.length ? ` and ${others.length} more` : ''
  const detail = `“${oneLine(newest, LONGEST_SUBJECT)}”${more} came after ${testedText}`
  return { passed: false, detail, advice, toolId: null, asks }
}
