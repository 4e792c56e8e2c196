// How the newest release has ended, and what visitors see now: that alone is said to be live which answers.

import { ROLLBACK_DAYS } from '../../../core/bridge/release'
import type { Deployment } from '../../../deploy/records'
import { hadAddress, hasWorkflowRun, succeededDeployments } from '../../common/deploying/deployments'
import type { Stage10Memory } from '../memory'
import { lastEvent, stepEvent } from '../record/fold'
import { liveVersion, nameOf, possibleRollback, versionOf } from '../record/versions'
import type { Stage10Phase, Stage10View } from '../records'
import { stepsOf } from './steps'

type Outcome = Stage10View['outcome']

export function outcomeOf(record: Stage10Memory, phase: Stage10Phase): Outcome {
  const [newest] = record.deployments
  if (!newest) return null
  if (phase === 'failed') return stopped(record, newest)
  // A way back during the next iteration ends like any other.
  const isBack = phase === 'locked' && newest.rollbackTargetDeploymentId
  // Whatever could be released now, customers have nothing: somebody has stopped or removed it, say.
  const isDown = record.live?.version === null && !record.working && phase !== 'interrupted'
  const isShown = phase === 'live' || isBack || isDown
  return isShown && newest.result === 'succeeded' ? released(record, newest) : null
}

const sentence = (text: string): string => `${text.replace(/[.:;\s]+$/, '')}.`

const addressOf = ({ config, entries }: Stage10Memory, { id }: Deployment): string | null =>
  config?.hostname ?? entries[id]?.plan.hostname ?? null

function stopped(record: Stage10Memory, newest: Deployment): Outcome {
  const steps = stepsOf(record, 'failed')
  const at = steps.findIndex(({ status }) => status === 'failed')
  const isCanceled = at < 0 && lastEvent(record, 'canceled', newest.id) !== null
  const title =
    at < 0
      ? isCanceled
        ? 'The release was canceled'
        : 'The release stopped'
      : `Deployment stopped at step ${at + 1} of ${steps.length}`
  const reason = isCanceled ? [] : [sentence(steps[at]?.error || 'It failed')]
  return {
    tone: 'danger',
    title,
    body: [...reason, meanwhile(record, newest), ...migrations(record, newest)].join(' '),
  }
}

/** Nothing undoes them, and whoever cancels doesn't end them. */
function migrations(record: Stage10Memory, { id, route, steps }: Deployment): string[] {
  const step = route === 'docker' ? steps.find(({ key }) => key === 'push') : null
  if (step?.status === 'succeeded') return ['Its migrations have run, and stay.']
  const told = step?.startedAt ? stepEvent(record, id, 'push') : null
  // Older applications only have the word for it.
  const isCut = told?.isCut ?? told?.detail === 'Canceled'
  return isCut ? ['Its migrations may still run: the next release waits for them.'] : []
}

/** What visitors see after a failure. */
function meanwhile(record: Stage10Memory, newest: Deployment): string {
  const address = addressOf(record, newest) ?? 'The address'
  const itsVersion = versionOf(record, newest)
  const version = nameOf(record, itsVersion)
  const liveNow = liveVersion(record)
  const live = liveNow && nameOf(record, liveNow)
  if (record.entries[newest.id]?.plan.changes.length) {
    const left = lastEvent(record, 'undone', newest.id)?.undone.find(({ error }) => error)
    if (left) {
      const what = left.kind === 'container' ? 'couldn’t be started again' : 'couldn’t be put back'
      return `${left.name} ${what}: ${sentence(left.error ?? 'it failed')}`
    }
  }
  if (hasWorkflowRun(record.entries[newest.id]?.plan)) {
    return `What the workflow has deployed by then stays: see what ${address} shows.`
  }
  if (record.live?.version === null && succeededDeployments(record).length) {
    return `Nothing answers at ${address}.`
  }
  if (record.live && liveNow === itsVersion) return `${address} shows ${version}.`
  const entry = record.entries[newest.id]
  // Migrations may have been the first to need its data.
  const wasStopped = lastEvent(record, 'undone', newest.id)?.undone.some(({ kind }) => kind === 'container')
  if (wasStopped && entry?.plan.alone) {
    const now = live === null ? '' : ` ${live} is live again.`
    return `The live version was stopped for ${version}: visitors saw nothing for a while.${now}`
  }
  if (wasStopped) {
    // The address leads to them, whichever version has them.
    const now = live === null ? '' : ` ${live} is live again.`
    return `${version} takes the live version’s ports: visitors may have seen it, or nothing, for a while.${now}`
  }
  if (hadAddress(newest)) {
    return `Visitors may have seen ${version} for a moment${live === null ? '' : `: ${live} is live again`}.`
  }
  return `Nothing new was exposed${live === null ? '' : `: ${live} is still live`}.`
}

function released(record: Stage10Memory, newest: Deployment): Outcome {
  const itsVersion = versionOf(record, newest)
  const version = nameOf(record, itsVersion)
  const address = addressOf(record, newest)
  const entry = record.entries[newest.id]
  if (record.live && record.live.version !== itsVersion) {
    const other = record.live.version
    const isDown = other === null
    const now = isDown ? 'nothing answers' : `visitors see ${nameOf(record, other)}`
    const target = isDown && possibleRollback(record)
    const wayOn = target && versionOf(record, target) === itsVersion ? ' Roll back to start it again.' : ''
    const body = `It went out, but now ${now} at ${address ?? 'the production address'}.${wayOn}`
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
  if (newest.rollbackTargetDeploymentId) {
    const left = entry?.plan.previous
    const runsOn =
      left &&
      left.container !== record.live?.container &&
      record.live?.runningContainers?.includes(left.container)
    const still = runsOn ? ` ${left.version} still runs there, with its jobs: stopping it is tried on.` : ''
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
  const switched = hasFixedPorts ? 'switched on the same ports' : smoothly
  const previous = possibleRollback(record)
    ? ` The previous release stays available for a rollback for ${ROLLBACK_DAYS} days.`
    : ''
  const body = `${where} ${previous || entry?.redeploy ? switched : 'answers'}.${previous}`
  return { tone: 'success', title: `${version} is in production`, body }
}
