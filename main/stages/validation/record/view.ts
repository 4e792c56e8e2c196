// What the screen of the validation is shown.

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

const isFinished = ({ status }: Stage09Memory['scenarios'][number]) =>
  status === 'passed' || status === 'flaky' || status === 'failed'

export function view(r: Stage09Memory): OwnView<'validation'> {
  const { project, upstream, scenarios, requirements, plan, report, reportText, checkout } = r
  const count = (status: string) => scenarios.filter(each => each.status === status).length
  const { url, host, version } = r.target
  const waivers = waiversOf(project.id)
  const place = (dir: string) => (checkout ? `${checkout.display}/${dir}` : dir)
  return {
    projectName: project.name,
    upstream: upstream && {
      number: upstream.number,
      name: upstream.name,
      status: upstream.status,
      kind: upstream.kind,
    },
    runs: r.runs.toReversed(),
    phase: phaseOf(r),
    working: r.working,
    target: { url, host, version },
    outdated: outdatedBy(r),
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
    summary: r.summary,
    product: r.product,
    featuresDoc: /^(.*\.md)(?: v\d+)?$/i.exec(r.product ?? '')?.[1] ?? r.featuresDoc,
    planFrom: r.planFrom,
    agent: { product: AGENT_PRODUCT[r.agent], name: AGENT_NAME[r.agent], model: r.model },
    report:
      report && reportText !== null && ownFile(r, report)
        ? { artifactId: report.id, version: report.currentVersion, path: REPORT_PATH, text: reportText }
        : null,
    outputs: {
      screenshots: scenarios.filter(each => isFinished(each) && each.screenshot).length,
      traces: scenarios.filter(({ trace }) => trace).length,
      screenshotsDir: place(SHOTS_DIR),
      tracesDir: place(TRACES_DIR),
    },
    gateReasons: gateReasons(r),
    error: r.error?.message ?? null,
    gitError: r.gitError,
    commit: r.commit,
    checkout: checkout?.display ?? null,
    costUsd: Math.round(r.costUsd * 100) / 100,
    autoFix: viewFixes(r),
    testing: r.policy,
    testAccount: {
      username: r.accountUser,
      needed: plan ? userScenarios(plan).length : 0,
      error: r.accountError,
    },
  }
}
