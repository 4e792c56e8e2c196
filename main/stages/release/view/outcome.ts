// Words how the newest release has ended and what visitors see now. Only a version that really answers is called live.

import { ROLLBACK_DAYS } from '../../../core/bridge/release'
import type { Deployment } from '../../../deploy/records'
import { hadAddress, hasWorkflowRun, succeededDeployments } from '../../common/deploying/deployments'
import type { Stage10Memory } from '../memory'
import { lastEvent, stepEvent } from '../record/fold'
import { liveVersion, nameOf, possibleRollback, versionOf } from '../record/versions'
import type { Stage10Phase, Stage10View } from '../records'
import { stepsOf } from './steps'

type Outcome = Stage10View['outcome']

/**
 * Here and below, `record.live` is what visitors see at the address: null while that can't be asked, and with the version null when
 * nothing answers there that was released.
 */
export function outcomeOf(record: Stage10Memory, phase: Stage10Phase): Outcome {
  const [newest] = record.deployments
  if (!newest) return null
  if (phase === 'failed') return stoppedOutcome(record, newest)
  if (phase === 'interrupted') return cutOffOutcome(record, newest)
  // The outcome of a rollback is shown also while the stage is locked for the next iteration.
  const isRollback = phase === 'locked' && newest.rollbackTargetDeploymentId !== null
  // Nothing answers any more, as when somebody has stopped the container. That is shown whatever could be released next.
  const isDown = record.live?.version === null && !record.working
  const isShown = phase === 'live' || isRollback || isDown
  return isShown && newest.result === 'succeeded' ? releasedOutcome(record, newest) : null
}

const sentence = (text: string): string => `${text.replace(/[.:;\s]+$/, '')}.`

const addressOf = ({ config, entries }: Stage10Memory, { id }: Deployment): string | null =>
  config?.hostname ?? entries[id]?.plan.hostname ?? null

function stoppedOutcome(record: Stage10Memory, newest: Deployment): Outcome {
  const steps = stepsOf(record, 'failed')
  const failedIndex = steps.findIndex(({ status }) => status === 'failed')
  const isCanceled = failedIndex < 0 && lastEvent(record, 'canceled', newest.id) !== null
  const reason = isCanceled ? [] : [sentence(steps[failedIndex]?.error || 'It failed')]
  return {
    tone: 'danger',
    title: stoppedTitle(failedIndex, steps.length, isCanceled),
    body: [...reason, whatVisitorsSee(record, newest), ...migrationsNote(record, newest)].join(' '),
  }
}

/** Whoever is offered to put the live version back has to know that this doesn't undo what the migrations have changed. */
function cutOffOutcome(record: Stage10Memory, newest: Deployment): Outcome {
  // All steps of a release that has succeeded are done, and only its approval is missing.
  const [note] = newest.result === 'in_progress' ? migrationsNote(record, newest) : []
  return note ? { tone: 'warning', title: 'The release has reached production’s data', body: note } : null
}

function stoppedTitle(failedIndex: number, stepCount: number, isCanceled: boolean): string {
  if (failedIndex >= 0) return `Deployment stopped at step ${failedIndex + 1} of ${stepCount}`
  return isCanceled ? 'The release was canceled' : 'The release stopped'
}

/** Says what became of the migrations: a release that has stopped doesn't undo them, and a cancel doesn't end them. */
function migrationsNote(record: Stage10Memory, { id, route, steps }: Deployment): string[] {
  const step = route === 'docker' ? steps.find(({ key }) => key === 'push') : null
  if (step?.status === 'succeeded') return ['Its migrations have run, and stay.']
  const migrations = record.entries[id]?.plan.migrations
  if (migrations === 'failed') {
    const live = liveVersion(record)
    const under = live === null ? '' : `, under ${nameOf(record, live)}`
    return [`What its migrations had changed by then stays in production’s data${under}.`]
  }
  const isCut = step?.startedAt && stepEvent(record, id, 'push')?.isCut
  return migrations === 'begun' || isCut
    ? ['Its migrations may still run, and what they change stays: the next release waits for them.']
    : []
}

/** What visitors see after a failure, as a sentence. */
function whatVisitorsSee(record: Stage10Memory, newest: Deployment): string {
  const address = addressOf(record, newest) ?? 'The address'
  const itsVersion = versionOf(record, newest)
  const version = nameOf(record, itsVersion)
  const liveNow = liveVersion(record)
  const live = liveNow && nameOf(record, liveNow)
  const plan = record.entries[newest.id]?.plan
  const undone = lastEvent(record, 'undone', newest.id)?.undone

  const failedUndo = plan?.changes.length ? undone?.find(({ error }) => error) : undefined
  if (failedUndo) {
    const problem = failedUndo.kind === 'container' ? 'couldn’t be started again' : 'couldn’t be put back'
    return `${failedUndo.name} ${problem}: ${sentence(failedUndo.error ?? 'it failed')}`
  }
  if (hasWorkflowRun(plan)) {
    return `What the workflow has deployed by then stays: see what ${address} shows.`
  }
  if (record.live?.version === null && succeededDeployments(record).length) {
    return `Nothing answers at ${address}.`
  }
  if (record.live && liveNow === itsVersion) return `${address} shows ${version}.`

  const liveAgain = live === null ? '' : ` ${live} is live again.`
  const wasLiveStopped = undone?.some(({ kind }) => kind === 'container')
  // `alone`: the live version was stopped because two versions can't use its data at once. Migrations may have needed that, too.
  if (wasLiveStopped && plan?.alone) {
    return `The live version was stopped for ${version}: visitors saw nothing for a while.${liveAgain}`
  }
  if (wasLiveStopped) {
    // Both versions use the same ports, so the address leads to whichever runs.
    return `${version} takes the live version’s ports: visitors may have seen it, or nothing, for a while.${liveAgain}`
  }
  if (hadAddress(newest)) {
    const backNow = live === null ? '' : `: ${live} is live again`
    return `Visitors may have seen ${version} for a moment${backNow}.`
  }
  const stillLive = live === null ? '' : `: ${live} is still live`
  return `Nothing new was exposed${stillLive}.`
}

/** The outcome of a release that has succeeded. Something may have gone wrong with the version since: that comes first. */
const releasedOutcome = (record: Stage10Memory, newest: Deployment): Outcome =>
  troubleSince(record, newest) ?? successOutcome(record, newest)

/** What is wrong with a released version now. Null: nothing. */
function troubleSince(record: Stage10Memory, newest: Deployment): Outcome {
  const itsVersion = versionOf(record, newest)
  const version = nameOf(record, itsVersion)
  const address = addressOf(record, newest)
  const entry = record.entries[newest.id]

  if (record.live && record.live.version !== itsVersion) {
    const seenVersion = record.live.version
    const isDown = seenVersion === null
    const whatIsSeen = isDown ? 'nothing answers' : `visitors see ${nameOf(record, seenVersion)}`
    const target = isDown && possibleRollback(record)
    const canStartAgain = target && versionOf(record, target) === itsVersion
    const advice = canStartAgain ? ' Roll back to start it again.' : ''
    const body = `It went out, but now ${whatIsSeen} at ${address ?? 'the production address'}.${advice}`
    return { tone: isDown ? 'danger' : 'warning', title: `${version} isn’t live any more`, body }
  }

  if (!record.live && record.isUnseen) {
    const body = `It went out, but its host can’t be asked now: whether ${address ?? 'production'} still shows it isn’t known.`
    return { tone: 'warning', title: `${version} can’t be seen from here`, body }
  }

  if (record.live?.trouble) {
    const body = `It is live on ${address ?? 'production'}, but ${record.live.trouble}: the log of its container says why.`
    return { tone: 'warning', title: `${version} isn’t healthy`, body }
  }

  if (entry?.plan.elsewhere) {
    const { elsewhere } = entry.plan
    const body = `${address} leads to ${elsewhere}, where another server may answer: point it at ${entry.config.dnsTarget}.`
    return { tone: 'warning', title: `${version} is out, but its name leads elsewhere`, body }
  }
  return null
}

function successOutcome(record: Stage10Memory, newest: Deployment): Outcome {
  const version = nameOf(record, versionOf(record, newest))
  const address = addressOf(record, newest)
  const entry = record.entries[newest.id]
  if (newest.rollbackTargetDeploymentId) {
    const replaced = entry?.plan.previous
    const runsOn =
      replaced &&
      replaced.container !== record.live?.container &&
      record.live?.runningContainers?.includes(replaced.container)
    // The rollback hasn't managed to stop the container that it has replaced.
    const still = runsOn
      ? ` ${replaced.version} still runs there, with its jobs: stopping it is tried on.`
      : ''
    const body = `${version} is live again on ${address ?? 'production'}.${still}`
    return { tone: 'warning', title: `Rolled back to ${version}`, body }
  }

  const where = address ?? 'Production'
  const workflow = entry?.plan.githubActions?.workflow
  if (workflow) {
    const body = `${where} answers. That it shows ${version} is the word of ${workflow}: it can’t be seen from here.`
    return { tone: 'success', title: `${version} is in production`, body }
  }

  const hasFixedPorts = entry !== undefined && entry.config.ports.length > 0 && !entry.plan.vercel
  const isAlone = entry?.plan.alone === true
  const smoothly = isAlone ? 'switched after the version before had stopped' : 'switched with no downtime'
  if (entry?.redeploy) {
    const how = hasFixedPorts ? ' (on the same ports)' : `, ${smoothly}`
    const body = `${where} runs ${version} with the current setup${how}.`
    return { tone: 'success', title: `${version} redeployed`, body }
  }
  if (!possibleRollback(record)) {
    return { tone: 'success', title: `${version} is in production`, body: `${where} answers.` }
  }
  const switched = hasFixedPorts ? 'switched on the same ports' : smoothly
  const body = `${where} ${switched}. The previous release stays available for a rollback for ${ROLLBACK_DAYS} days.`
  return { tone: 'success', title: `${version} is in production`, body }
}
