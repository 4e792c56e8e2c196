// Hands on the results of a run: to the pipeline service, into the repository, and as a report for the reviewer.

import { AGENT_PRODUCT } from '../../../agents'
import { commitFiles, type StageFile } from '../../../git'
import { call, path } from '../../../session'
import { digestOf, uploadDocument } from '../../common/documents'
import type { Drive } from '../../common/drive'
import { pad2, targetOf } from '../../common/record'
import type { ScenarioRecord } from '../../common/records'
import type { Stage09Memory } from '../memory'
import { PLAN_PATH, REPORT, REPORT_PATH, shotPath, tracePath } from '../record/paths'
import { resultFiles, writeResult } from '../record/results'
import type { ValidationPlan } from '../records'
import { log, workOn } from '../store'
import { renderReport } from '../verdict/report'

/** In characters. */
const LONGEST_ERROR = 500

export async function reportScenarios(record: Stage09Memory, { run }: Drive): Promise<void> {
  const scenarios = record.scenarios.map(
    ({ key, feature, name, status, passedOnRetry, durationMs, error }) => ({
      key,
      feature,
      name,
      status,
      passedOnRetry,
      durationMs: durationMs && Math.round(durationMs),
      error: error?.slice(0, LONGEST_ERROR),
    }),
  )
  const stored = await call<ScenarioRecord[]>('POST', path`/runs/${run.id}/scenarios`, { scenarios })
  if (!stored.ok) throw new Error(`Couldn’t record the scenarios: ${stored.error.message}`)
  for (const { id, key } of stored.data) {
    const row = record.scenarios.find(each => each.key === key)
    if (row) row.id = id
  }
}

export async function reportRequirements(record: Stage09Memory, { run }: Drive): Promise<void> {
  const idOf = (key: string) => record.scenarios.find(each => each.key === key)?.id ?? []
  const requirementChecks = record.requirements.map(({ id, text, verified, evidence, note }) => ({
    requirementId: id,
    requirementText: text,
    verified,
    note,
    evidenceScenarioIds: evidence.flatMap(idOf),
  }))
  const stored = await call('POST', path`/runs/${run.id}/requirement-checks`, { requirementChecks })
  if (!stored.ok) throw new Error(`Couldn’t record the requirement checks: ${stored.error.message}`)
}

/**
 * Writes the report, and commits it with the screenshots and traces. `former` are earlier plans: files that their scenarios
 * have left in the repository are deleted. `since` is when the run began, in milliseconds.
 */
export async function writeReport(
  record: Stage09Memory,
  { run, env }: Drive,
  plan: ValidationPlan,
  { since, former }: { since: number; former: readonly ValidationPlan[] },
): Promise<void> {
  workOn(record, `Writing ${REPORT}…`)
  const { project, stage, scenarios, requirements, summary, tested, agent, model } = record
  const content = renderReport({
    projectName: project.name,
    stage,
    run: run.number,
    scenarios,
    requirements,
    summary,
    model,
    target: tested?.url ?? null,
    version: tested?.version ?? null,
    agent: AGENT_PRODUCT[agent],
    durationMs: Date.now() - since,
  })
  await writeResult(record, run.id, REPORT_PATH, content)

  const resultFilesOfRun = await resultFiles(
    record,
    run.id,
    scenarios.flatMap(({ screenshot, trace }) => [screenshot, trace].filter(path => path !== null)),
  )
  const keys = new Set([...former.flatMap(({ scenarios }) => scenarios), ...scenarios].map(({ key }) => key))
  const removedPaths = [...keys]
    .flatMap(key => [shotPath(key), tracePath(key)])
    .filter(path => !resultFilesOfRun.some(file => file.path === path))
  const files: StageFile[] = [
    { path: REPORT_PATH, content },
    { path: PLAN_PATH, content: planFile(record, plan) },
    ...resultFilesOfRun,
    ...removedPaths.map(path => ({ path, content: null })),
  ]
  const subject = `test(stage-${pad2(stage.number)}): ${REPORT}, screenshots and traces (run #${run.number})`
  // A failed commit doesn't fail the run. What is wrong with the branch is shown with the stage.
  await commitFiles(targetOf(record), { subject, run }, files, { env }).catch(() => {})

  // The report is uploaded last: whoever finds it also finds the other files.
  record.report = await uploadDocument(record, record.report, {
    file: REPORT,
    content,
    note: `Run #${run.number}`,
    run,
  })
  record.reportText = content
  const { id: artifactId, currentVersion: version } = record.report
  log(record, run, { type: 'artifact', artifactId, version, sha256: digestOf(content) })
}

function planFile({ locale, tested }: Stage09Memory, { scenarios, requirements }: ValidationPlan): string {
  const plan = {
    target: tested?.url ?? null,
    ...(locale && { locale }),
    scenarios: scenarios.map(({ key, feature, name, steps }) => ({ id: key, feature, name, steps })),
    requirements,
  }
  return `${JSON.stringify(plan, null, 2)}\n`
}
