// How the newest release has ended, and what visitors see now: that alone is said to be live which answers.

import { ROLLBACK_DAYS } from '../../../core/bridge/release'
import type { Deployment } from '../../../deploy/records'
import { hadAddress, hasWorkflowRun, passed } from '../../common/deploying/deployments'
import type { Stage10Memory } from '../memory'
import { lastEvent, stepEvent } from '../record/fold'
import { liveVersion, nameOf, versionOf, wayBack } from '../record/versions'
import type { Stage10Phase, Stage10View } from '../records'
import { stepsOf } from './steps'

type Outcome = Stage10View['outcome']

export function outcomeOf(r: Stage10Memory, phase: Stage10Phase): Outcome {
  const [newest] = r.deployments
  if (!newest) return null
  if (phase === 'failed') return stopped(r, newest)
  // A way back during the next iteration ends like any other.
  const isBack = phase === 'locked' && newest.rollbackTargetDeploymentId
  // Whatever could be released now, customers have nothing: somebody has stopped or removed it, say.
  const isDown = r.live?.version === null && !r.working && phase !== 'interrupted'
  const isShown = phase === 'live' || isBack || isDown
  return isShown && newest.result === 'succeeded' ? released(r, newest) : null
}

const sentence = (text: string): string => `${text.replace(/[.:;\s]+$/, '')}.`

const addressOf = ({ config, entries }: Stage10Memory, { id }: Deployment): string | null =>
  config?.hostname ?? entries[id]?.plan.hostname ?? null

function stopped(r: Stage10Memory, newest: Deployment): Outcome {
  const steps = stepsOf(r, 'failed')
  const at = steps.findIndex(({ status }) => status === 'failed')
  const isCanceled = at < 0 && lastEvent(r, 'canceled', newest.id) !== null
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
    body: [...reason, meanwhile(r, newest), ...migrations(r, newest)].join(' '),
  }
}

/** Nothing undoes them, and whoever cancels doesn't end them. */
function migrations(r: Stage10Memory, { id, route, steps }: Deployment): string[] {
  const step = route === 'docker' ? steps.find(({ key }) => key === 'push') : null
  if (step?.status === 'succeeded') return ['Its migrations have run, and stay.']
  const told = step?.startedAt ? stepEvent(r, id, 'push') : null
  // Older applications only have the word for it.
  const isCut = told?.isCut ?? told?.detail === 'Canceled'
  return isCut ? ['Its migrations may still run: the next release waits for them.'] : []
}

/** What visitors see after a failure. */
function meanwhile(r: Stage10Memory, newest: Deployment): string {
  const address = addressOf(r, newest) ?? 'The address'
  const itsVersion = versionOf(r, newest)
  const version = nameOf(r, itsVersion)
  const liveNow = liveVersion(r)
  const live = liveNow && nameOf(r, liveNow)
  if (r.entries[newest.id]?.plan.changes.length) {
    const left = lastEvent(r, 'undone', newest.id)?.undone.find(({ error }) => error)
    if (left) {
      const what = left.kind === 'container' ? 'couldn’t be started again' : 'couldn’t be put back'
      return `${left.name} ${what}: ${sentence(left.error ?? 'it failed')}`
    }
  }
  if (hasWorkflowRun(r.entries[newest.id]?.plan)) {
    return `What the workflow has deployed by then stays: see what ${address} shows.`
  }
  if (r.live?.version === null && passed(r).length) return `Nothing answers at ${address}.`
  if (r.live && liveNow === itsVersion) return `${address} shows ${version}.`
  const entry = r.entries[newest.id]
  // Migrations may have been the first to need its data.
  const wasStopped = lastEvent(r, 'undone', newest.id)?.undone.some(({ kind }) => kind === 'container')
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

function released(r: Stage10Memory, newest: Deployment): Outcome {
  const itsVersion = versionOf(r, newest)
  const version = nameOf(r, itsVersion)
  const address = addressOf(r, newest)
  const entry = r.entries[newest.id]
  if (r.live && r.live.version !== itsVersion) {
    const other = r.live.version
    const isDown = other === null
    const now = isDown ? 'nothing answers' : `visitors see ${nameOf(r, other)}`
    const target = isDown && wayBack(r)
    const wayOn = target && versionOf(r, target) === itsVersion ? ' Roll back to start it again.' : ''
    const body = `It went out, but now ${now} at ${address ?? 'the production address'}.${wayOn}`
    return { tone: isDown ? 'danger' : 'warning', title: `${version} isn’t live any more`, body }
  }
  if (!r.live && r.isUnseen) {
    const body = `It went out, but its host can’t be asked now: whether ${address ?? 'production'} still shows it isn’t known.`
    return { tone: 'warning', title: `${version} can’t be seen from here`, body }
  }
  if (r.live?.trouble) {
    const body = `It is live on ${address ?? 'production'}, but ${r.live.trouble}: the log of its container says why.`
    return { tone: 'warning', title: `${version} isn’t healthy`, body }
  }
  if (entry?.plan.elsewhere) {
    const { elsewhere } = entry.plan
    const body = `${address} leads to ${elsewhere}, where another server may answer: point it at ${entry.config.dnsTarget}.`
    return { tone: 'warning', title: `${version} is out, but its name leads elsewhere`, body }
  }
  if (newest.rollbackTargetDeploymentId) {
    const left = entry?.plan.previous
    const runsOn = left && left.container !== r.live?.container && r.live?.running?.includes(left.container)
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
  const previous = wayBack(r)
    ? ` The previous release stays available for a rollback for ${ROLLBACK_DAYS} days.`
    : ''
  const body = `${where} ${previous || entry?.redeploy ? switched : 'answers'}.${previous}`
  return { tone: 'success', title: `${version} is in production`, body }
}
