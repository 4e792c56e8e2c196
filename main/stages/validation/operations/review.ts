// What the reviewer can set: which failures are ignored, and the account with which the browser signs in.

import { givenText } from '../../../../common/json'
import { LONGEST } from '../../../../common/limits'
import type { WaiverTarget } from '../../../core/bridge/validation'
import { fail, messageOf, ok, type Result } from '../../../core/result'
import { no } from '../../common/work'
import type { Stage09Memory } from '../memory'
import { parseAccount, writeAccount } from '../record/account'
import { setWaiver } from '../record/waivers-file'
import type { TestAccount, Waiver } from '../records'
import { store } from '../store'
import { requirementProblem, scenarioProblem } from '../verdict/waivers'
import { type Answer, refuse, refuseRun } from './refuse'

/** Ignores a failure for the reason that the user has typed. Null takes that back. */
export const ignore = (projectId: string, target: WaiverTarget, reason: string | null): Answer =>
  store.use(projectId, record => {
    const refused = refuse(record)
    if (refused) return refused
    const id = typeof target?.id === 'string' ? target.id : ''
    const note = givenText(reason, LONGEST.dismissal)
    if (reason !== null && !note) {
      return fail('validation_failed', 'Say why it’s ignored: the approval keeps the note.')
    }

    const failure = failureOf(record, target?.kind, id, { mustFail: reason !== null })
    if (!failure.ok) return failure
    try {
      setWaiver(projectId, { kind: target.kind, id }, reason === null ? null : { ...failure.data, note })
    } catch (error) {
      return fail('unavailable', messageOf(error))
    }
    store.emit(record)
    return store.reply(record)
  })

/**
 * The failure that a waiver covers. `mustFail`: refuses what hasn't failed. That isn't asked for when a waiver is taken back,
 * since the scenario may have passed by then.
 */
function failureOf(
  { scenarios, requirements }: Stage09Memory,
  kind: unknown,
  id: string,
  { mustFail }: { mustFail: boolean },
): Result<Pick<Waiver, 'name' | 'problem'>> {
  if (kind === 'scenario') {
    const scenario = scenarios.find(({ key }) => key === id)
    if (!scenario) return fail('not_found', `No scenario ${id} in this run.`)
    return mustFail && scenario.status !== 'failed'
      ? no(`${id} didn’t fail: there’s nothing to ignore.`)
      : ok({ name: scenario.name, problem: scenarioProblem(scenario) })
  }
  if (kind !== 'requirement') return fail('validation_failed', 'Ignore a scenario or a requirement.')
  const requirement = requirements.find(each => each.id === id)
  if (!requirement) return fail('not_found', `No requirement ${id} in this run.`)
  return mustFail && requirement.verified
    ? no(`${id} is verified: there’s nothing to ignore.`)
    : ok({ name: requirement.text, problem: requirementProblem(requirement, scenarios) })
}

/** Saves the test account. Null removes the one that is there. */
export const setTestAccount = (projectId: string, typed: TestAccount | null): Answer =>
  store.use(projectId, async record => {
    const refused = refuseRun(record, 'The validation is running: save the test account when it ends.')
    if (refused) return refused
    const account = typed === null ? ok(null) : parseAccount(typed)
    if (!account.ok) return account

    const saved = await writeAccount(projectId, account.data)
    if (!saved.ok) return fail('unavailable', saved.error.message)
    record.accountUser = account.data?.username ?? null
    record.accountError = null
    store.emit(record)
    return store.reply(record)
  })
