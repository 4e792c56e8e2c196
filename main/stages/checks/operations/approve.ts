// The user's approval of a run's results. What is merged then is the code that was checked, and nothing that the checks have
// written.

import { isDeepStrictEqual } from 'node:util'
import { givenText } from '../../../../common/json'
import { LONGEST } from '../../../../common/limits'
import { getShellEnv } from '../../../core/process'
import { fail, ok, type Result } from '../../../core/result'
import { codeNow, commitCode, hold, holdsSecret } from '../../../git'
import { isStageDone, ownVersions } from '../../../pipeline'
import { stageEnv } from '../../../session'
import type { Approval, Run } from '../../../session/records'
import { leakReason, leaksIn } from '../../build'
import { approve as approveShown } from '../../common/approval'
import { isBusy, newestRun, pad2, targetOf, workNow } from '../../common/record'
import { exclusive, no } from '../../common/work'
import { CODE_CHANGED, checkedCode, gateReasons, refusalOf, seeCode } from '../gate'
import type { Stage07Memory } from '../memory'
import { writeBuildResult } from '../run/document'
import { BUILD_RESULT, store } from '../store'
import { startTestDeployment } from '../test-deployment'
import { type Answer, refuse } from './control'

export const approve = (projectId: string, given: string | null, mark: unknown): Answer =>
  store.use(projectId, async r => {
    if (isBusy(r)) return fail('busy', 'Wait for the checks and fixes to finish.')
    const refused = refuse(r)
    if (refused) return refused
    const reasons = gateReasons(r)
    const run = newestRun(r)
    if (reasons.length || !run) return fail('gate_not_satisfied', reasons.join(' '))
    const note = givenText(given, LONGEST.approvalNote) || null
    let isWritten = false
    const approved = await approveShown(store, r, mark, {
      shown: workOn(`Approving ${BUILD_RESULT}…`),
      async body() {
        const current = await commitChecked(r, run)
        if (!current.ok) return current
        // That has taken a moment, in which somebody else may have been quicker.
        await store.refresh(r)
        const refusal = refusalOf(r)
        if (refusal) return no(refusal)
        isWritten = true
        await writeBuildResult(r, { run, env: await getShellEnv(), approval: { note } })
        const artifactVersions = ownVersions(r.stage.number, [r.buildResult])
        return ok<Approval>({ comment: note, ...(artifactVersions.length && { artifactVersions }) })
      },
      merged: () => startTestDeployment(r.project.id),
    })
    if (approved.ok) return approved
    const { code, message } = approved.error
    // Nobody knows then whether the service has heard of it.
    if (!isWritten || code === 'network_error') return approved
    await store.refresh(r)
    // By somebody else: what they have approved stays as it is.
    if (isStageDone(r.stage)) return approved
    await takeBack(r, run)
    return code === 'gate_not_satisfied' ? fail(code, `The Pipeline API refused: ${message}`) : approved
  })

const workOn = (activity: string) => ({ ...workNow(activity), check: null, fix: null })

const UNSEEN =
  'The files that nobody has committed aren’t the ones that you were shown. Look at them before you approve.'

/** Without a checkout here, the code is as it was checked, as far as anybody can tell: the merge looks again. */
async function commitChecked(r: Stage07Memory, run: Run): Promise<Result<unknown>> {
  const code = checkedCode(r)
  if (!r.checkout || !code) return ok(null)
  const now = await codeNow(targetOf(r))
  if (now.code === code && !isDeepStrictEqual(now.pending, r.pending)) {
    seeCode(r, now)
    return fail('gate_not_satisfied', UNSEEN)
  }
  const mayLeak = now.pending.length > 0 || (await holdsSecret(targetOf(r)))
  const leak = mayLeak ? await leakIn(r, now.pending) : null
  if (leak) return fail('gate_not_satisfied', leak)
  const subject = `chore(stage-${pad2(r.stage.number)}): what run #${run.number} has checked`
  seeCode(r, await commitCode(targetOf(r), code, { subject, run }))
  return r.code === code ? ok(null) : fail('gate_not_satisfied', CODE_CHANGED)
}

/** An agent that was stopped may have left a secret's value there, and so may the user: the merge would push it. */
async function leakIn(r: Stage07Memory, paths: readonly string[]): Promise<string | null> {
  const env = await stageEnv(r.project.id, r.stage.number)
  return hold(targetOf(r), { env }, async tree =>
    leakReason(await leaksIn(tree, { env }, await tree.head(), { paths })),
  )
}

/** The document says that the stage is approved, and it isn't. */
const takeBack = (r: Stage07Memory, run: Run): Promise<unknown> =>
  exclusive(
    store,
    r,
    async () => ok(await writeBuildResult(r, { run, env: await getShellEnv() })),
    workOn(`Writing ${BUILD_RESULT}…`),
  )
