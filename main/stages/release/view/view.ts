// What the screen of the release is shown. It is made anew at every push, so nothing here waits.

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

const ABOUT_NEXT: readonly Stage10Phase[] = ['setup', 'scheduled', 'blocked', 'ready']

export function view(r: Stage10Memory): OwnView<'deploy_production'> {
  const phase = phaseOf(r)
  const route = shownRoute(r, phase)
  const preflight = preflightItems(r)
  const [newest] = r.deployments
  const run = newestRun(r)
  const { upstream, notes, schedule, image, config } = r
  const isNext = image !== null && image.version !== liveVersion(r)
  return {
    projectName: r.project.name,
    working: r.working,
    elsewhere: driverElsewhere(r),
    route,
    phase,
    upstream: upstream && {
      number: upstream.number,
      name: upstream.name,
      status: upstream.status,
      kind: upstream.kind,
      artifactName: upstream.artifactName || null,
    },
    runs: [...r.runs].reverse(),
    nextRunNumber: run ? run.number + Number(run.status !== 'queued') : 1,
    image,
    testUrl: r.testUrl,
    preflight,
    checking: r.checking,
    preflightPassed: preflight.length > 0 && preflight.every(({ passed }) => passed === true),
    stopsFirst: route === 'docker' ? stopsFirst(r) : null,
    steps: stepsOf(r, phase),
    deployment: newest ? releaseOf(r, newest) : null,
    production: productionOf(r, route),
    releases: r.deployments.map(deployment => releaseOf(r, deployment)),
    lastRollback: r.lastRollback,
    config,
    configProblem: r.setupProblem,
    variables: variablesView(r),
    differences: differencesOf(r),
    redeploy: redeployView(r, phase),
    testHostname: r.testSetup?.hostname || null,
    releaseNotes: notes && {
      ...notes,
      drafted: r.drafted,
      // The next version is shown by it.
      ...(isNext && { version: nameByNotes(r, image.version) }),
    },
    draftingNotes: r.beside.has(NOTES),
    notesError: r.notesError,
    featuresDoc: r.featuresDoc,
    summary: r.summary,
    channel: r.channel,
    schedule: schedule && {
      id: schedule.id,
      at: schedule.at,
      version: schedule.version,
      options: schedule.options,
      createdAt: schedule.createdAt,
      overdue: isMissed(schedule),
    },
    // Once the stage waits for the next version, that of the one before says nothing of it.
    postValidation: ABOUT_NEXT.includes(phase) ? null : r.postValidation,
    blockers: phase === 'live' && !approves(r) ? [] : blockers(r),
    outcome: outcomeOf(r, phase),
    leftovers: leftoversOf(r),
    error: r.error?.message ?? null,
  }
}

/** The repository's own workflow has variables of its own. */
function variablesView(r: Stage10Memory): Stage10View['variables'] {
  const route = stageRoute(r)
  if (!r.config || route === 'github_actions') return null
  const { inherited, adapted } = variablesFor(r, route)
  return { own: Object.keys(r.setup?.env ?? {}), inherited, changes: adapted }
}

function redeployView(r: Stage10Memory, phase: Stage10Phase): Stage10View['redeploy'] {
  const live = liveRelease(r)
  const route = stageRoute(r)
  // Whatever the next version waits for: a key that has leaked is replaced at once.
  const isAtRest = phase !== 'running' && phase !== 'interrupted'
  const isPossible = isAtRest && r.config !== null && route !== 'github_actions'
  // Nobody knows what went out with a release that another application has made.
  if (!isPossible || !live?.entry || live.deployment.route !== route) return null
  const { deployment } = live
  return {
    version: versionOf(r, deployment),
    deploymentId: deployment.id,
    changed: changesForLive(r),
    isFromHere: isFromHere(r, live),
  }
}
