// Makes what the screen of the release stage shows. That is done again at every change, so nothing here waits for anything.

import { stageRoute } from '../../common/deploying/deployments'
import { newestRun } from '../../common/record'
import type { OwnView } from '../../common/store-types'
import { approves } from '../approves'
import { NOTES, type Stage10Memory } from '../memory'
import { preflightItems } from '../preflight/rows'
import { blockers, driverElsewhere, phaseOf } from '../record/phase'
import { liveRelease, liveVersion, nameByNotes, versionOf } from '../record/versions'
import type { Stage10Phase, Stage10View } from '../records'
import { isMissed } from '../schedule/file'
import { changesForLive, differencesOf } from '../setup/changes'
import { isFromHere } from '../setup/confirmed'
import { variablesFor } from '../setup/for-steps'
import { stopsFirst } from './labels'
import { leftoversOf } from './leftovers'
import { outcomeOf } from './outcome'
import { productionOf, releaseOf } from './production'
import { shownRoute, stepsOf } from './steps'

/** Phases in which the screen is about the next version. */
const ABOUT_NEXT: readonly Stage10Phase[] = ['setup', 'scheduled', 'blocked', 'ready']

export function view(record: Stage10Memory): OwnView<'deploy_production'> {
  const phase = phaseOf(record)
  const route = shownRoute(record, phase)
  const preflight = preflightItems(record)
  const [newest] = record.deployments
  const run = newestRun(record)
  const { upstream, notes, schedule, image, config } = record
  const hasNext = image !== null && image.version !== liveVersion(record)

  return {
    projectName: record.project.name,
    working: record.working,
    elsewhere: driverElsewhere(record),
    route,
    phase,
    upstream: upstream && {
      number: upstream.number,
      name: upstream.name,
      status: upstream.status,
      kind: upstream.kind,
      artifactName: upstream.artifactName || null,
    },
    runs: [...record.runs].reverse(),
    // A queued run hasn't begun yet, so it is the next one itself.
    nextRunNumber: run ? run.number + Number(run.status !== 'queued') : 1,
    image,
    testUrl: record.testUrl,
    preflight,
    checking: record.checking,
    preflightPassed: preflight.length > 0 && preflight.every(({ passed }) => passed === true),
    stopsFirst: route === 'docker' ? stopsFirst(record) : null,
    steps: stepsOf(record, phase),
    deployment: newest ? releaseOf(record, newest) : null,
    production: productionOf(record, route),
    releases: record.deployments.map(deployment => releaseOf(record, deployment)),
    lastRollback: record.lastRollback,
    config,
    configProblem: record.setupProblem,
    variables: variablesView(record),
    differences: differencesOf(record),
    redeploy: redeployView(record, phase),
    testHostname: record.testSetup?.hostname || null,
    releaseNotes: notes && {
      ...notes,
      drafted: record.drafted,
      // The screen shows the next version under this number.
      ...(hasNext && { version: nameByNotes(record, image.version) }),
    },
    draftingNotes: record.sideWork.has(NOTES),
    notesError: record.notesError,
    featuresDoc: record.featuresDoc,
    summary: record.summary,
    channel: record.channel,
    schedule: schedule && {
      id: schedule.id,
      at: schedule.at,
      version: schedule.version,
      options: schedule.options,
      createdAt: schedule.createdAt,
      overdue: isMissed(schedule),
    },
    // It belongs to the live version, so it isn't shown beside the next one.
    postValidation: ABOUT_NEXT.includes(phase) ? null : record.postValidation,
    // When the tested version is live already, there is none that anything could hold up.
    blockers: phase === 'live' && !approves(record) ? [] : blockers(record),
    outcome: outcomeOf(record, phase),
    leftovers: leftoversOf(record),
    error: record.error?.message ?? null,
  }
}

/** Null: there is no setup, or the repository's own workflow sets the variables itself. */
function variablesView(record: Stage10Memory): Stage10View['variables'] {
  const route = stageRoute(record)
  if (!record.config || route === 'github_actions') return null
  const { inherited, adapted } = variablesFor(record, route)
  return { own: Object.keys(record.setup?.env ?? {}), inherited, changes: adapted }
}

function redeployView(record: Stage10Memory, phase: Stage10Phase): Stage10View['redeploy'] {
  const live = liveRelease(record)
  const route = stageRoute(record)
  // It doesn't matter what the next version waits for: a leaked key has to be replaceable at once.
  const isAtRest = phase !== 'running' && phase !== 'interrupted'
  const isPossible = isAtRest && record.config !== null && route !== 'github_actions'
  // Without an entry, nobody knows how the live version was released.
  if (!isPossible || !live?.entry || live.deployment.route !== route) return null
  const { deployment } = live
  return {
    version: versionOf(record, deployment),
    deploymentId: deployment.id,
    changed: changesForLive(record),
    isFromHere: isFromHere(record, live),
  }
}
