// What the user does with production: release a version, release it anew, go on after a failure, go back, stop.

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

/** Exactly the word: nobody releases by mistake. */
export const confirmed = (given: unknown): Result<null> =>
  given === CONFIRM_WORD
    ? ok(null)
    : fail('validation_failed', `Type ${CONFIRM_WORD} to confirm a production release.`)

export const optionsOf = (
  record: Stage10Memory,
  given: ReleaseOptions | null | undefined,
): ReleaseOptions => ({
  postReleaseNotes: given?.postReleaseNotes === true && record.channel !== null,
  runFullValidation: given?.runFullValidation !== false,
  keepOldContainer24h: given?.keepOldContainer24h === true,
})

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

/** With what can be told now: the last look may have been hours ago. */
export async function blocked(record: Stage10Memory, reasonsOf = blockers): Promise<Result<never> | null> {
  await readPreflight(record)
  const reasons = reasonsOf(record)
  if (!reasons.length) return null
  store.emit(record)
  return fail('gate_not_satisfied', reasons.join(' '))
}

const changedSince = (record: Stage10Memory, message: string): Result<never> => {
  store.emit(record)
  return fail('conflict', message)
}

/** Only what was on the screen when the word was typed goes out. Null: that it is. */
export function isAnother(record: Stage10Memory, mark: unknown): Result<never> | null {
  const now = store.approves(record)
  if (!now) return changedSince(record, 'There’s no new version to release any more.')
  if (now.mark === mark) return null
  return changedSince(
    record,
    `${now.what} has passed the test environment by now. Look at it, then release it.`,
  )
}

// ── Releasing ────────────────────────────────────────────────────────────────────────────────────────────────────

/** `mark` stands for the version that was shown when the word was typed. */
const release = (
  projectId: string,
  options: ReleaseOptions | null | undefined,
  mark: unknown,
  how: string,
): Answer =>
  store.use(
    projectId,
    async record => {
      const refused = refuse(record) ?? (await blocked(record)) ?? refuse(record)
      if (refused) return refused
      const other = isAnother(record, mark)
      if (other) return other
      // This release takes the place of one that waits for its time.
      dropSchedule(record)
      return drive(record, 'deploy', { options: optionsOf(record, options), confirmed: how })
    },
    { reload: true },
  )

export async function deploy(
  projectId: string,
  confirmation: unknown,
  options: ReleaseOptions | null | undefined,
  mark: unknown,
): Answer {
  const word = confirmed(confirmation)
  return word.ok ? release(projectId, options, mark, BY_TYPING) : word
}

/** For somebody who has answered the application's own question instead. */
export const releaseShown = (projectId: string, mark: string): Answer =>
  release(projectId, null, mark, 'in Plovin’s question')

/** `shown` is the deployment that was live. */
export async function redeploy(
  projectId: string,
  confirmation: unknown,
  options: ReleaseOptions | null | undefined,
  shown: unknown,
): Answer {
  const word = confirmed(confirmation)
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
      const given = { ...optionsOf(record, options), postReleaseNotes: false }
      const problem = (await blocked(record, redeployBlockers)) ?? refuse(record)
      if (problem) return problem
      if (liveRelease(record)?.deployment.id !== shown) {
        return changedSince(record, 'Another version is live by now. Look at it, then redeploy.')
      }
      return drive(record, 'redeploy', { options: given, confirmed: BY_TYPING })
    },
    { reload: true },
  )
}

/** The release that this computer has shown, and no later one of somebody else. */
export const retry = (projectId: string): Answer => {
  const shown = store.driver.peek(projectId)?.deployment?.deploymentId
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
      if (shown && shown !== newest.id) {
        return changedSince(record, 'Somebody else has deployed since. Look at it, then go on.')
      }
      if (isThrough(newest) || isApprovalMissing(record, newest)) return tidyUp(record) ?? store.reply(record)
      const route = stageRoute(record)
      const isBack = newest.rollbackTargetDeploymentId !== null
      if (!isBack && newest.route !== route) {
        return no(
          `The stage deploys ${ROUTE_WORDS[route]} now (its tools changed): deploy again instead of retrying the earlier release.`,
        )
      }
      if (!isBack && !isAsConfirmed(record, newest)) {
        const way = phase === 'failed' ? 'Deploy anew' : 'Put production back, then deploy anew'
        return changedSince(
          record,
          `This release was begun on another computer, and production is set up otherwise on ${OS.thisDevice}. ${way}: that shows first what changes.`,
        )
      }
      // A way back has no checklist: it leads to a version that was live.
      const reasons = record.entries[newest.id]?.redeploy ? redeployBlockers : blockers
      return (
        (isBack ? null : await blocked(record, reasons)) ??
        refuse(record) ??
        drive(record, 'retry', { options: newest.options })
      )
    },
    { reload: true },
  )
}

/** Cut off behind its last step: it is live, and nothing has to be done again. */
const isThrough = ({ result, steps }: Deployment): boolean =>
  result === 'in_progress' && steps.every(({ status }) => status === 'succeeded' || status === 'skipped')

// ── Going back ───────────────────────────────────────────────────────────────────────────────────────────────────

/** `shown` is the deployment whose version the user was offered. It asks for no word and no checklist: it is for emergencies. */
export const rollback = (projectId: string, shown: unknown): Answer =>
  store.use(
    projectId,
    async record => {
      // Somebody may have released since the screen was last told.
      record.live = (await readLive(record)) ?? record.live
      const refused = refuse(record, 'A deployment is running.')
      if (refused) return refused
      const before = siteBefore(record)
      if (before && before.release.deployment.id === shown) return giveAddressBack(record, before.release)
      const target = rollbackTarget(record)
      if (!target) return no(`There’s no earlier release to roll back to (the last ${ROLLBACK_DAYS} days).`)
      if (target.id !== shown) {
        return changedSince(record, 'The version to roll back to changed. Look at it, then roll back.')
      }
      record.goneTarget = await readGone(record)
      if (record.goneTarget) return changedSince(record, record.goneTarget.why)
      return drive(record, 'rollback')
    },
    { reload: true },
  )

/** Stops a release, and puts back what it has changed; also for one that was cut off. */
export const cancel = async (projectId: string): Answer => {
  // Somebody may go back by now, which only the logs tell. A service that is away keeps nobody from putting production back.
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
