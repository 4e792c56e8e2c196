// Turns the record into what the screen of the validation shows.

import { AGENT_NAME, AGENT_PRODUCT } from '../../../agents'
import { ownFile } from '../../common/record'
import type { OwnView } from '../../common/store-types'
import { viewFixes } from '../fix/state'
import type { Stage09Memory } from '../memory'
import { userScenarios } from '../plan/scenarios'
import { requirementWaiver, scenarioWaiver } from '../verdict/waivers'
import { REPORT_PATH, SHOTS_DIR, TRACES_DIR } from './paths'
import { gateReasons, outdatedBy, phaseOf } from './phase'
import { waiversOf } from './waivers-file'

/**
 * applyServed gives a scenario that isn't in the log's plan a screenshot path whatever its status
 * is, so a path alone doesn't prove that there is a picture. The count of screenshots therefore
 * asks for a final status too: a queued or running scenario adds nothing to it.
 */
const isFinished = ({ status }: Stage09Memory['scenarios'][number]) =>
  status === 'passed' || status === 'flaky' || status === 'failed'

/**
 * Works from memory and the waivers, and asks no service. Scenarios and requirements are spread
 * into new objects, so `as` and `ignored` are worked out anew for each view and don't get into the
 * record.
 */
export function view(record: Stage09Memory): OwnView<'validation'> {
  const { project, upstream, scenarios, requirements, plan, report, reportText, checkout } = record
  // Queued and running scenarios are in the total but under none of the three counts: with two
  // passed, one failed and two queued, the counts add up to 3 of 5.
  const count = (status: string) => scenarios.filter(each => each.status === status).length
  const { url, host, version } = record.target
  // Taken once, so that scenarios and requirements are judged by the same waivers. A requirement's
  // waiver can follow from those of its scenarios.
  const waivers = waiversOf(project.id)
  // Without a checkout, the folder is shown relative to the repository.
  const place = (dir: string) => (checkout ? `${checkout.display}/${dir}` : dir)
  return {
    projectName: project.name,
    upstream: upstream && {
      number: upstream.number,
      name: upstream.name,
      status: upstream.status,
      kind: upstream.kind,
    },
    runs: record.runs.toReversed(),
    phase: phaseOf(record),
    working: record.working,
    target: { url, host, version },
    outdated: outdatedBy(record),
    scenarios: scenarios.map(each => ({
      ...each,
      as: plan?.scenarios.find(({ key }) => key === each.key)?.as ?? null,
      ignored: scenarioWaiver(waivers, each),
    })),
    counts: {
      passed: count('passed'),
      flaky: count('flaky'),
      failed: count('failed'),
      total: scenarios.length,
    },
    requirements: requirements.map(each => ({
      ...each,
      ignored: requirementWaiver(waivers, each, scenarios),
    })),
    summary: record.summary,
    product: record.product,
    // The document that the plan was made from, without its version: "PRODUCT.md" of "PRODUCT.md v3".
    featuresDoc: /^(.*\.md)(?: v\d+)?$/i.exec(record.product ?? '')?.[1] ?? record.featuresDoc,
    planFrom: record.planFrom,
    agent: { product: AGENT_PRODUCT[record.agent], name: AGENT_NAME[record.agent], model: record.model },
    // A report of an earlier iteration isn't shown as this one's.
    report:
      report && reportText !== null && ownFile(record, report)
        ? { artifactId: report.id, version: report.currentVersion, path: REPORT_PATH, text: reportText }
        : null,
    outputs: {
      screenshots: scenarios.filter(each => isFinished(each) && each.screenshot).length,
      traces: scenarios.filter(({ trace }) => trace).length,
      screenshotsDir: place(SHOTS_DIR),
      tracesDir: place(TRACES_DIR),
    },
    gateReasons: gateReasons(record),
    error: record.error?.message ?? null,
    gitError: record.gitError,
    commit: record.commit,
    checkout: checkout?.display ?? null,
    costUsd: Math.round(record.costUsd * 100) / 100,
    autoFix: viewFixes(record),
    testing: record.policy,
    testAccount: {
      username: record.accountUser,
      needed: plan ? userScenarios(plan).length : 0,
      error: record.accountError,
    },
  }
}
