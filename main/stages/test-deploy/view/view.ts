// What the screen of the test deployment is shown. It is made anew at every push, so nothing here waits.

import { wayOf } from '../../../core/result'
import type { Deployment } from '../../../deploy/records'
import { failureOfRun } from '../../../pipeline'
import { endOf, stageRoute } from '../../common/deploying/deployments'
import { viewSetup } from '../../common/deploying/setup/fields'
import { newestRun } from '../../common/record'
import type { OwnView } from '../../common/store-types'
import { viewFixes } from '../autopilot/state'
import { viewConversation } from '../chat/conversation'
import type { Stage08Memory } from '../memory'
import { isEarly, phaseOfDeployment } from '../record/deployments'
import { driverElsewhere } from '../record/driver'
import { lastEvent, planOf, wasCanceled } from '../record/fold'
import { gateReasons, phaseOf, retryFrom } from '../record/phase'
import { rollbackTarget, rollbackTargets, versionOf } from '../record/versions'
import type { Stage08View } from '../records'
import { diagnosisOf } from './diagnosis'
import { environmentOf } from './environment'
import { phaseDeploysOf, recentOf, rollbackTo } from './history'
import { outcomeOf, problemOf } from './outcome'
import { lackedInProduction } from './production'
import { countsOf, stepsOf } from './steps'
import { toolsOf } from './tools'

export function view(r: Stage08Memory): OwnView<'deploy_test'> {
  const { project, phaseRequest, setup } = r
  const [deployment] = r.deployments
  const steps = stepsOf(r)
  const target = rollbackTarget(r)
  const offered = (deployment: Deployment) => ({
    deploymentId: deployment.id,
    version: versionOf(r, deployment),
    at: endOf(deployment),
  })
  const runFailure = runFailureOf(r)
  return {
    projectName: project.name,
    elsewhere: driverElsewhere(r),
    working: r.working,
    route: deployment?.route ?? stageRoute(r),
    runs: r.runs,
    phase: phaseOf(r),
    deployment: deployment ? viewDeployment(r, deployment) : null,
    steps,
    counts: countsOf(steps),
    wasCanceled: wasCanceled(r),
    problem: problemOf(r),
    outcome: outcomeOf(r),
    environment: environmentOf(r),
    tools: toolsOf(r),
    recent: recentOf(r),
    config: setup && viewSetup(setup),
    configProblem: r.setupProblem,
    facts: factsOf(r),
    production: lackedInProduction(r),
    rollbackTarget: target && offered(target),
    rollbackTargets: rollbackTargets(r).map(offered),
    retryFrom: retryFrom(r),
    input: r.input,
    gateReasons: gateReasons(r),
    error: r.error?.message ?? (runFailure && `Run #${runFailure.run} failed: ${runFailure.message}`),
    way: wayOf(r.error ?? (runFailure && failureOfRun(newestRun(r)!))),
    runFailure,
    checkout: r.checkout?.display ?? null,
    early: isEarly(r),
    pendingPhase: phaseRequest && { number: phaseRequest.number, name: phaseRequest.name },
    phaseDeploys: phaseDeploysOf(r),
    diagnosis: diagnosisOf(r),
    agent: viewConversation(r),
    preflight: lastEvent(r, 'preflight')?.preflight ?? null,
    autoFix: viewFixes(r),
  }
}

/** The next deployment goes where the newest one is. */
function factsOf({ facts, setup, events }: Stage08Memory): Stage08View['facts'] {
  const inUse = planOf({ events })?.vercel?.project
  if (!facts.vercel || !inUse || setup?.vercel?.project) return facts
  return { ...facts, vercel: { ...facts.vercel, suggestedProject: inUse } }
}

const viewDeployment = (r: Stage08Memory, deployment: Deployment): Stage08View['deployment'] => {
  const known = r.index[deployment.id]
  return {
    id: deployment.id,
    version: versionOf(r, deployment),
    result: deployment.result,
    commit: known?.sha ?? deployment.commit,
    image: planOf(r)?.image ?? known?.image ?? null,
    rollbackTo: rollbackTo(r, deployment),
    automatic: deployment.imageTag === null,
    phase: phaseOfDeployment(r, deployment),
    createdAt: deployment.createdAt,
    finishedAt: deployment.finishedAt,
  }
}

/** The newest run has ended before there was a deployment. */
export function runFailureOf(r: Stage08Memory): Stage08View['runFailure'] {
  const run = newestRun(r)
  if (r.working || run?.status !== 'failed') return null
  const isLinked =
    r.deployments.some(({ runIds }) => runIds.includes(run.id)) ||
    Object.values(r.index).some(({ runIds }) => runIds?.includes(run.id))
  return isLinked ? null : { run: run.number, message: run.error?.message || 'It stopped before deploying.' }
}
