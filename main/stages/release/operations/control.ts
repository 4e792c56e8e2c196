// Handles what the user does with production: release a version, release it anew, try again after a failure, roll back, cancel.

import { CONFIRM_WORD } from '../../../../common/deployments'
import { ROLLBACK_DAYS } from '../../../core/bridge/release'
import { OS } from '../../../core/platform'
import { fail, ok, type Result } from '../../../core/result'
import type { Deployment, ReleaseOptions } from '../../../deploy/records'
import { ROUTE_WORDS, stageRoute } from '../../common/deploying/deployments'
import { no, refusedElsewhere, refusedNow } from '../../common/work'
import { drive } from '../drive/drive'
import { BY_TYPING } from '../drive/ends'
import { giveAddressBack, tidyUp } from '../drive/leftovers'
import type { Stage10Memory } from '../memory'
import { readPreflight } from '../preflight/read'
import { readLive } from '../record/live'
import { readGone } from '../record/on-host/gone'
import { blockers, driverElsewhere, isApprovalMissing, phaseOf, redeployBlockers } from '../record/phase'
import { liveRelease, liveVersion, rollbackTarget, siteBefore } from '../record/versions'
import type { Stage10View } from '../records'
import { dropSchedule } from '../schedule/file'
import { isAsConfirmed } from '../setup/confirmed'
import { store } from '../store'

export type Answer = Promise<Result<Stage10View>>

/** Asks for exactly the word, so that nobody releases by mistake. */
export const requireWord = (given: unknown): Result<null> =>
  given === CONFIRM_WORD
    ? ok(null)
    : fail('validation_failed', `Type ${CONFIRM_WORD} to confirm a production release.`)

/** The options of a release, completed with what holds when the user has chosen nothing. */
export const optionsOf = (
  record: Stage10Memory,
  wishes: ReleaseOptions | null | undefined,
): ReleaseOptions => ({
  postReleaseNotes: wishes?.postReleaseNotes === true && record.channel !== null,
  runFullValidation: wishes?.runFullValidation !== false,
  keepOldContainer24h: wishes?.keepOldContainer24h === true,
})

/** Why nothing can be done with production now: work goes on, here or on another computer. Null: it can. */
export function refuse(
  record: Stage10Memory,
  words = 'A deployment is already running.',
): Result<never> | null {
  const refused = refusedNow(record, words)
  if (refused) return refused
  return (
    driverElsewhere(record) &&
    fail('driven_elsewhere', 'Another computer is rolling production back right now.')
  )
}

/** Makes the checks before a release again, since the last results may be hours old. Answers what stands in the way, or null. */
export async function refuseBlocked(
  record: Stage10Memory,
  reasonsOf = blockers,
): Promise<Result<never> | null> {
  await readPreflight(record)
  const reasons = reasonsOf(record)
  if (!reasons.length) return null
  store.emit(record)
  return fail('gate_not_satisfied', reasons.join(' '))
}

/** Refuses because something has changed since the user looked, and shows the new state. */
const changedSince = (record: Stage10Memory, message: string): Result<never> => {
  store.emit(record)
  return fail('conflict', message)
}

/** Refuses to release another version than the one that was on the screen when the user confirmed. `mark` stands for that one. */
export function refuseAnother(record: Stage10Memory, mark: unknown): Result<never> | null {
  const approvable = store.approves(record)
  if (!approvable) return changedSince(record, 'There’s no new version to release any more.')
  if (approvable.mark === mark) return null
  return changedSince(
    record,
    `${approvable.what} has passed the test environment by now. Look at it, then release it.`,
  )
}

// ── Releasing ────────────────────────────────────────────────────────────────────────────────────────────────────

/** `mark` stands for the version that the user was shown. `confirmed` says how they have confirmed it, as "by typing DEPLOY". */
const release = (
  projectId: string,
  options: ReleaseOptions | null | undefined,
  mark: unknown,
  confirmed: string,
): Answer =>
  store.use(
    projectId,
    async record => {
      const refused = refuse(record) ?? (await refuseBlocked(record)) ?? refuse(record)
      if (refused) return refused
      const outdated = refuseAnother(record, mark)
      if (outdated) return outdated
      // This release takes the place of a scheduled one.
      dropSchedule(record)
      return drive(record, 'deploy', { options: optionsOf(record, options), confirmed })
    },
    { reload: true },
  )

export async function deploy(
  projectId: string,
  confirmation: unknown,
  options: ReleaseOptions | null | undefined,
  mark: unknown,
): Answer {
  const word = requireWord(confirmation)
  return word.ok ? release(projectId, options, mark, BY_TYPING) : word
}

/** Releases a version after the user has answered a question of the application, for which no word is typed. */
export const releaseShown = (projectId: string, mark: string): Answer =>
  release(projectId, null, mark, 'in Plovin’s question')

/** Releases the live version once more, with the present setup. `shownId` is the deployment that the user saw as live. */
export async function redeploy(
  projectId: string,
  confirmation: unknown,
  options: ReleaseOptions | null | undefined,
  shownId: unknown,
): Answer {
  const word = requireWord(confirmation)
  if (!word.ok) return word
  return store.use(
    projectId,
    async record => {
      const refused = refuse(record)
      if (refused) return refused
      record.live = (await readLive(record)) ?? record.live

      if (phaseOf(record) === 'interrupted') {
        return no('A release stopped mid-way: put production back first.')
      }
      if (liveVersion(record) === null) return no('Nothing is in production to redeploy: deploy it first.')
      const route = stageRoute(record)
      if (route === 'github_actions') {
        return no(
          'GitHub Actions runs the production workflow with the repository’s own variables: run it again there.',
        )
      }

      const live = liveRelease(record)
      if (!live?.entry) {
        return no('Plovin has no record of the live release on this device: deploy it again instead.')
      }
      const { deployment, entry } = live
      if (deployment.route !== route) {
        return no(
          `${entry.plan.version} went out ${ROUTE_WORDS[deployment.route]}, and the stage deploys ${ROUTE_WORDS[route]} now: deploy instead of redeploying.`,
        )
      }

      // The version isn't new to anybody, so no notes are posted.
      const redeployOptions = { ...optionsOf(record, options), postReleaseNotes: false }
      const problem = (await refuseBlocked(record, redeployBlockers)) ?? refuse(record)
      if (problem) return problem
      if (liveRelease(record)?.deployment.id !== shownId) {
        return changedSince(record, 'Another version is live by now. Look at it, then redeploy.')
      }
      return drive(record, 'redeploy', { options: redeployOptions, confirmed: BY_TYPING })
    },
    { reload: true },
  )
}

/** Tries the release again that this computer has shown. If somebody else has released since, that is refused. */
export const retry = (projectId: string): Answer => {
  const shownId = store.driver.peek(projectId)?.deployment?.deploymentId
  return store.use(
    projectId,
    async record => {
      const refused = refuse(record)
      if (refused) return refused
      const [newest] = record.deployments
      const phase = phaseOf(record)
      if (!newest || (phase !== 'failed' && phase !== 'interrupted')) {
        return no('The latest deployment didn’t fail: there’s nothing to retry.')
      }
      if (shownId && shownId !== newest.id) {
        return changedSince(record, 'Somebody else has deployed since. Look at it, then go on.')
      }
      // No step has to be done again. Only what comes after them is missing, as the approval.
      if (areStepsDone(newest) || isApprovalMissing(record, newest)) {
        return tidyUp(record) ?? store.reply(record)
      }

      const route = stageRoute(record)
      const isRollback = newest.rollbackTargetDeploymentId !== null
      if (!isRollback && newest.route !== route) {
        return no(
          `The stage deploys ${ROUTE_WORDS[route]} now (its tools changed): deploy again instead of retrying the earlier release.`,
        )
      }
      if (!isRollback && !isAsConfirmed(record, newest)) {
        const advice = phase === 'failed' ? 'Deploy anew' : 'Put production back, then deploy anew'
        return changedSince(
          record,
          `This release was begun on another computer, and production is set up otherwise on ${OS.thisDevice}. ${advice}: that shows first what changes.`,
        )
      }

      // A rollback needs no checks: its version was live before.
      const reasons = record.entries[newest.id]?.redeploy ? redeployBlockers : blockers
      return (
        (isRollback ? null : await refuseBlocked(record, reasons)) ??
        refuse(record) ??
        drive(record, 'retry', { options: newest.options })
      )
    },
    { reload: true },
  )
}

/** Whether a release was interrupted after its last step. Then it is live, and nothing has to be done again. */
const areStepsDone = ({ result, steps }: Deployment): boolean =>
  result === 'in_progress' && steps.every(({ status }) => status === 'succeeded' || status === 'skipped')

// ── Going back ───────────────────────────────────────────────────────────────────────────────────────────────────

/**
 * Goes back to an earlier version. That is for emergencies, so no word has to be typed and no checks are made. `shownId` is the deployment
 * that the user was offered.
 */
export const rollback = (projectId: string, shownId: unknown): Answer =>
  store.use(
    projectId,
    async record => {
      // Somebody may have released since the screen was updated.
      record.live = (await readLive(record)) ?? record.live
      const refused = refuse(record, 'A deployment is running.')
      if (refused) return refused
      // Before the first release, the address may have shown another site. To go back then means to give it back to that one.
      const siteToGiveBack = siteBefore(record)
      if (siteToGiveBack && siteToGiveBack.release.deployment.id === shownId) {
        return giveAddressBack(record, siteToGiveBack.release)
      }

      const target = rollbackTarget(record)
      if (!target) return no(`There’s no earlier release to roll back to (the last ${ROLLBACK_DAYS} days).`)
      if (target.id !== shownId) {
        return changedSince(record, 'The version to roll back to changed. Look at it, then roll back.')
      }
      record.goneTarget = await readGone(record)
      if (record.goneTarget) return changedSince(record, record.goneTarget.why)
      return drive(record, 'rollback')
    },
    { reload: true },
  )

/** Stops a release and puts back what it has changed. That works for an interrupted release, too. */
export const cancel = async (projectId: string): Answer => {
  // Only the logs tell whether somebody else makes a rollback. If the service is away, production can be put back all the same.
  await store.recordOf(projectId, { reload: true })
  return store.use(projectId, record => {
    const refused = refusedElsewhere(record)
    if (refused) return refused
    if (!record.working || !record.controller) {
      return refuse(record) ?? tidyUp(record) ?? no('Nothing is running.')
    }
    store.cancel(projectId)
    record.working = { ...record.working, activity: 'Canceling…' }
    store.emit(record)
    return store.reply(record)
  })
}
