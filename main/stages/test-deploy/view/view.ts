// Turns the record into what the screen shows. That happens anew whenever something changes, so nothing here may take time.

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

/**
 * The values worked out before the return are those that the result needs more than once: the
 * steps are shown and also counted, and the run's failure feeds three fields.
 */
export function view(record: Stage08Memory): OwnView<'deploy_test'> {
  const { project, phaseRequest, setup } = record
  // The first deployment in the list is the one shown. With an empty list it is undefined: the
  // view's deployment is then null, and the route comes from stageRoute instead.
  const [deployment] = record.deployments
  const steps = stepsOf(record)
  const target = rollbackTarget(record)
  // Gives the suggested target and the entries of the whole list the same shape. Its parameter
  // hides the outer deployment on purpose of the map call, so the version and time belong to the
  // target, not to the deployment on show.
  const viewTarget = (deployment: Deployment) => ({
    deploymentId: deployment.id,
    version: versionOf(record, deployment),
    at: endOf(deployment),
  })
  // The record's own error goes before this one, in the text as well as in the way out. Without
  // such an error, run 7 that failed with "no disk" reads "Run #7 failed: no disk". A failure
  // found here implies that a newest run exists, which the non-null assertion below relies on.
  const runFailure = runFailureOf(record)
  return {
    projectName: project.name,
    elsewhere: driverElsewhere(record),
    working: record.working,
    route: deployment?.route ?? stageRoute(record),
    runs: record.runs,
    phase: phaseOf(record),
    deployment: deployment ? viewDeployment(record, deployment) : null,
    steps,
    counts: countsOf(steps),
    wasCanceled: wasCanceled(record),
    problem: problemOf(record),
    outcome: outcomeOf(record),
    environment: environmentOf(record),
    tools: toolsOf(record),
    recent: recentOf(record),
    config: setup && viewSetup(setup),
    configProblem: record.setupProblem,
    facts: factsOf(record),
    production: lackedInProduction(record),
    rollbackTarget: target && viewTarget(target),
    rollbackTargets: rollbackTargets(record).map(viewTarget),
    retryFrom: retryFrom(record),
    input: record.input,
    gateReasons: gateReasons(record),
    error: record.error?.message ?? (runFailure && `Run #${runFailure.run} failed: ${runFailure.message}`),
    way: wayOf(record.error ?? (runFailure && failureOfRun(newestRun(record)!))),
    runFailure,
    checkout: record.checkout?.display ?? null,
    early: isEarly(record),
    pendingPhase: phaseRequest && { number: phaseRequest.number, name: phaseRequest.name },
    phaseDeploys: phaseDeploysOf(record),
    diagnosis: diagnosisOf(record),
    agent: viewConversation(record),
    preflight: lastEvent(record, 'preflight')?.preflight ?? null,
    autoFix: viewFixes(record),
  }
}

/** As long as the user hasn't chosen a Vercel project, the one of the newest deployment is suggested. */
function factsOf({ facts, setup, events }: Stage08Memory): Stage08View['facts'] {
  // Only the events are handed over, so the plan is looked up without the rest of the record.
  const deployedProject = planOf({ events })?.vercel?.project
  // A project chosen in the setup wins over the suggestion. Without Vercel facts there is nothing
  // to attach one to, so the facts go out as they are.
  if (!facts.vercel || !deployedProject || setup?.vercel?.project) return facts
  // Copies both levels, because the facts belong to the record and writing into them would change
  // it.
  return { ...facts, vercel: { ...facts.vercel, suggestedProject: deployedProject } }
}

/**
 * Joins the deployment with its index entry and the plan. The index's commit goes before the
 * deployment's, while the plan's image goes before the index's.
 */
const viewDeployment = (record: Stage08Memory, deployment: Deployment): Stage08View['deployment'] => {
  // The index has what this computer alone knows of a deployment.
  const indexEntry = record.index[deployment.id]
  return {
    id: deployment.id,
    version: versionOf(record, deployment),
    result: deployment.result,
    commit: indexEntry?.sha ?? deployment.commit,
    image: planOf(record)?.image ?? indexEntry?.image ?? null,
    rollbackTo: rollbackTo(record, deployment),
    // The service makes one by itself when testing is approved. It has no version until somebody begins with it.
    automatic: deployment.imageTag === null,
    phase: phaseOfDeployment(record, deployment),
    createdAt: deployment.createdAt,
    finishedAt: deployment.finishedAt,
  }
}

/** Why the newest run has failed, if it ended before it made a deployment: then no deployment shows the failure. */
export function runFailureOf(record: Stage08Memory): Stage08View['runFailure'] {
  // Undefined when nothing has run yet, which the optional chaining in the next check turns into
  // null.
  const run = newestRun(record)
  if (record.working || run?.status !== 'failed') return null
  // A run counts as linked through either list, so an index entry is enough even if its deployment
  // isn't among the record's. Entries may lack run ids, hence the optional call.
  const isLinked =
    record.deployments.some(({ runIds }) => runIds.includes(run.id)) ||
    Object.values(record.index).some(({ runIds }) => runIds?.includes(run.id))
  // An empty message also gets the fallback text, which ?? would let through.
  return isLinked ? null : { run: run.number, message: run.error?.message || 'It stopped before deploying.' }
}
