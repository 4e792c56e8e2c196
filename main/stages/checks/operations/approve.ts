// The user approves a run's results. The code that was checked is merged then, without the files that the checks have written.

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
import { undecidedText } from '../../common/text'
import { exclusive, no } from '../../common/work'
import { filesInQuestion } from '../approves'
import { CODE_CHANGED, checkedCode, gateReasons, noteCode, refusalOf } from '../gate'
import type { Stage07Memory } from '../memory'
import { writeBuildResult } from '../run/document'
import { BUILD_RESULT, store } from '../store'
import { startTestDeployment } from '../test-deployment'
import { type Answer, refuse } from './control'
import { keepPicked, pickedBefore } from './pick-files'

/**
 * `mark` tells what the user was shown. The approval is refused when that has changed since. `belonging` are those of
 * their uncommitted files that belong to the product. Only the stage's own screen has ticks for them: an approval from
 * anywhere else is for those that they have picked before.
 */
export const approve = (
  projectId: string,
  note: string | null,
  mark: unknown,
  belonging?: readonly string[],
): Answer =>
  store.use(projectId, async record => {
    if (isBusy(record)) return fail('busy', 'Wait for the checks and fixes to finish.')
    const refused = refuse(record)
    if (refused) return refused
    const reasons = gateReasons(record)
    const run = newestRun(record)
    if (reasons.length || !run) return fail('gate_not_satisfied', reasons.join(' '))

    const undecided = belonging ? undefined : record.usersFiles.find(({ asks, belongs }) => asks && belongs)
    if (undecided) return fail('gate_not_satisfied', undecidedText(undecided.path))

    const comment = givenText(note, LONGEST.approvalNote) || null
    let hasWrittenDocument = false
    const approved = await approveShown(store, record, mark, {
      shownWork: workWith(`Approving ${BUILD_RESULT}…`),
      async body() {
        const chosen = await takeChoice(record, run, belonging ?? pickedBefore(record))
        if (!chosen.ok) return chosen
        const committed = await commitChecked(record, run)
        if (!committed.ok) return committed
        // Committing takes a moment. Somebody else may have approved the stage meanwhile.
        await store.refresh(record)
        const refusal = refusalOf(record)
        if (refusal) return no(refusal)
        hasWrittenDocument = true
        await writeBuildResult(record, { run, env: await getShellEnv(), approval: { note: comment } })
        const artifactVersions = ownVersions(record.stage.number, [record.buildResult])
        return ok<Approval>({ comment, ...(artifactVersions.length && { artifactVersions }) })
      },
      afterMerge: () => startTestDeployment(record.project.id),
    })
    if (approved.ok) return approved

    const { code, message } = approved.error
    // After a network error, the service may have the approval all the same. The document stays as it is then.
    if (!hasWrittenDocument || code === 'network_error') return approved
    await store.refresh(record)
    // Somebody else has approved the stage: the document is theirs now.
    if (isStageDone(record.stage)) return approved
    await rewriteAsNotApproved(record, run)
    return code === 'gate_not_satisfied' ? fail(code, `The Pipeline API refused: ${message}`) : approved
  })

const workWith = (activity: string) => ({ ...workNow(activity), check: null, fix: null })

const OTHER_FILES =
  'The files that nobody has committed aren’t the ones that you were shown. Look at them before you approve.'

/** Keeps which of their uncommitted files the user has ticked, if these are still the files that they were shown. */
async function takeChoice(
  record: Stage07Memory,
  run: Run,
  belonging: readonly string[],
): Promise<Result<unknown>> {
  const from = checkedCode(record)
  if (!record.checkout || !from || !record.usersFiles.length) return ok(null)
  const current = await currentCode(targetOf(record))
  const inQuestion = filesInQuestion(current)
  if (current.code !== from || !isDeepStrictEqual(inQuestion, filesInQuestion(record))) {
    noteCode(record, current)
    return fail('gate_not_satisfied', OTHER_FILES)
  }
  await keepPicked(record, run, belonging)
  const reasons = gateReasons(record)
  return reasons.length ? fail('gate_not_satisfied', reasons.join(' ')) : ok(null)
}

/**
 * Commits the checked code, with the uncommitted files that the user was shown. Refused when the code or those files
 * have changed, or when a secret would be pushed with them. Without a checkout on this computer there is nothing to
 * commit, and the merge itself compares the code.
 */
async function commitChecked(record: Stage07Memory, run: Run): Promise<Result<unknown>> {
  const code = checkedCode(record)
  if (!record.checkout || !code) return ok(null)

  const current = await currentCode(targetOf(record))
  if (current.code === code && !isDeepStrictEqual(current.pending, record.pending)) {
    noteCode(record, current)
    return fail('gate_not_satisfied', OTHER_FILES)
  }
  const mayLeak = current.pending.length > 0 || (await hasUnpushedSecret(targetOf(record)))
  const leak = mayLeak ? await leakIn(record, current.pending) : null
  if (leak) return fail('gate_not_satisfied', leak)

  const subject = `chore(stage-${pad2(record.stage.number)}): what run #${run.number} has checked`
  noteCode(record, await commitCode(targetOf(record), code, { subject, run }))
  return record.code === code ? ok(null) : fail('gate_not_satisfied', CODE_CHANGED)
}

/**
 * Which secret the merge would push, in a sentence for people. An agent that was stopped may have written its value into a file, and so
 * may the user. Null: none.
 */
async function leakIn(record: Stage07Memory, paths: readonly string[]): Promise<string | null> {
  const env = await stageEnv(record.project.id, record.stage.number)
  return hold(targetOf(record), { env }, async tree =>
    leakReason(await leaksIn(tree, { env }, await tree.head(), { paths })),
  )
}

/** Writes the document anew, since it says that the stage is approved, and the approval was refused. */
const rewriteAsNotApproved = (record: Stage07Memory, run: Run): Promise<unknown> =>
  exclusive(
    store,
    record,
    async () => ok(await writeBuildResult(record, { run, env: await getShellEnv() })),
    workWith(`Writing ${BUILD_RESULT}…`),
  )
