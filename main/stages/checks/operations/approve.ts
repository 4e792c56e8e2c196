// The user's approval of a run's results. What is merged then is the code that was checked, and nothing that the checks have
// written.

import { isDeepStrictEqual } from 'node:util'
import { givenText } from '../../../../common/json'
import { LONGEST } from '../../../../common/limits'
import { getShellEnv } from '../../../core/process'
import { fail, ok, type Result } from '../../../core/result'
import { commitCode, currentCode, hasUnpushedSecret, hold } from '../../../git'
import { isStageDone, ownVersions } from '../../../pipeline'
import { stageEnv } from '../../../session'
import type { Approval, Run } from '../../../session/records'
import { leakReason, leaksIn } from '../../build'
import { approve as approveShown } from '../../common/approval'
import { isBusy, newestRun, pad2, targetOf, workNow } from '../../common/record'
import { exclusive, no } from '../../common/work'
import { CODE_CHANGED, checkedCode, gateReasons, noteCode, refusalOf } from '../gate'
import type { Stage07Memory } from '../memory'
import { writeBuildResult } from '../run/document'
import { BUILD_RESULT, store } from '../store'
import { startTestDeployment } from '../test-deployment'
import { type Answer, refuse } from './control'

export const approve = (projectId: string, given: string | null, mark: unknown): Answer =>
  store.use(projectId, async record => {
    if (isBusy(record)) return fail('busy', 'Wait for the checks and fixes to finish.')
    const refused = refuse(record)
    if (refused) return refused
    const reasons = gateReasons(record)
    const run = newestRun(record)
    if (reasons.length || !run) return fail('gate_not_satisfied', reasons.join(' '))
    const note = givenText(given, LONGEST.approvalNote) || null
    let isWritten = false
    const approved = await approveShown(store, record, mark, {
      shown: workOn(`Approving ${BUILD_RESULT}…`),
      async body() {
        const current = await commitChecked(record, run)
        if (!current.ok) return current
        // That has taken a moment, in which somebody else may have been quicker.
        await store.refresh(record)
        const refusal = refusalOf(record)
        if (refusal) return no(refusal)
        isWritten = true
        await writeBuildResult(record, { run, env: await getShellEnv(), approval: { note } })
        const artifactVersions = ownVersions(record.stage.number, [record.buildResult])
        return ok<Approval>({ comment: note, ...(artifactVersions.length && { artifactVersions }) })
      },
      merged: () => startTestDeployment(record.project.id),
    })
    if (approved.ok) return approved
    const { code, message } = approved.error
    // Nobody knows then whether the service has heard of it.
    if (!isWritten || code === 'network_error') return approved
    await store.refresh(record)
    // By somebody else: what they have approved stays as it is.
    if (isStageDone(record.stage)) return approved
    await takeBack(record, run)
    return code === 'gate_not_satisfied' ? fail(code, `The Pipeline API refused: ${message}`) : approved
  })

const workOn = (activity: string) => ({ ...workNow(activity), check: null, fix: null })

const UNSEEN =
  'The files that nobody has committed aren’t the ones that you were shown. Look at them before you approve.'

/** Without a checkout here, the code is as it was checked, as far as anybody can tell: the merge looks again. */
async function commitChecked(record: Stage07Memory, run: Run): Promise<Result<unknown>> {
  const code = checkedCode(record)
  if (!record.checkout || !code) return ok(null)
  const now = await currentCode(targetOf(record))
  if (now.code === code && !isDeepStrictEqual(now.pending, record.pending)) {
    noteCode(record, now)
    return fail('gate_not_satisfied', UNSEEN)
  }
  const mayLeak = now.pending.length > 0 || (await hasUnpushedSecret(targetOf(record)))
  const leak = mayLeak ? await leakIn(record, now.pending) : null
  if (leak) return fail('gate_not_satisfied', leak)
  const subject = `chore(stage-${pad2(record.stage.number)}): what run #${run.number} has checked`
  noteCode(record, await commitCode(targetOf(record), code, { subject, run }))
  return record.code === code ? ok(null) : fail('gate_not_satisfied', CODE_CHANGED)
}

/** An agent that was stopped may have left a secret's value there, and so may the user: the merge would push it. */
async function leakIn(record: Stage07Memory, paths: readonly string[]): Promise<string | null> {
  const env = await stageEnv(record.project.id, record.stage.number)
  return hold(targetOf(record), { env }, async tree =>
    leakReason(await leaksIn(tree, { env }, await tree.head(), { paths })),
  )
}

/** The document says that the stage is approved, and it isn't. */
const takeBack = (record: Stage07Memory, run: Run): Promise<unknown> =>
  exclusive(
    store,
    record,
    async () => ok(await writeBuildResult(record, { run, env: await getShellEnv() })),
    workOn(`Writing ${BUILD_RESULT}…`),
  )
