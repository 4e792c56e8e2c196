// What the reviewer adds: which failures they ignore, and the account that the browser signs in with.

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

/** Null takes the waiver back. */
export const ignore = (projectId: string, target: WaiverTarget, given: string | null): Answer =>
  store.use(projectId, record => {
    const refused = refuse(record)
    if (refused) return refused
    const id = typeof target?.id === 'string' ? target.id : ''
    const note = givenText(given, LONGEST.dismissal)
    if (given !== null && !note) {
      return fail('validation_failed', 'Say why it’s ignored: the approval keeps the note.')
    }
    const found = failureOf(record, target?.kind, id, given !== null)
    if (!found.ok) return found
    try {
      setWaiver(projectId, { kind: target.kind, id }, given === null ? null : { ...found.data, note })
    } catch (error) {
      return fail('unavailable', messageOf(error))
    }
    store.emit(record)
    return store.reply(record)
  })

/** What the waiver covers. It can be taken back whatever has become of the failure. */
function failureOf(
  { scenarios, requirements }: Stage09Memory,
  kind: unknown,
  id: string,
  mustFail: boolean,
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

/** Null removes it. */
export const setTestAccount = (projectId: string, given: TestAccount | null): Answer =>
  store.use(projectId, async record => {
    const refused = refuseRun(record, 'The validation is running: save the test account when it ends.')
    if (refused) return refused
    const account = given === null ? ok(null) : parseAccount(given)
    if (!account.ok) return account
    const written = await writeAccount(projectId, account.data)
    if (!written.ok) return fail('unavailable', written.error.message)
    record.accountUser = account.data?.username ?? null
    record.accountError = null
    store.emit(record)
    return store.reply(record)
  })
