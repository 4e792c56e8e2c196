// What the screen of the testing stage is shown. It is made anew at every push, several times a second.

import type { OwnView } from '../common/store'
import { gateReasons, stagePhase } from './gate'
import type { Stage07Memory } from './memory'
import type { CheckState, CheckView } from './records'
import { NO_REPO } from './repository/records'

export function view(r: Stage07Memory): OwnView<'testing'> {
  const { project } = r
  return {
    projectName: project.name,
    runs: r.runs.toReversed(),
    phase: stagePhase(r),
    checks: r.checks.map(row => viewCheck(r, row)),
    counts: { passed: 0, needsReview: 0, running: 0, queued: 0, failed: 0 },
    openFindings: 0,
    gateReasons: gateReasons(r),
    working: r.working,
    live: r.live,
    fixQueue: [],
    commit: r.commit,
    base: r.base,
    checkout: r.checkout?.display ?? null,
    repository: project.facts.repository ?? '',
    repositoryUrl: null,
    buildResult: null,
    costUsd: 0,
    gitError: r.gitError,
    error: r.error,
    missingRepository: r.missingRepository,
    planned: r.defs.map(({ key, name, tool }) => ({ key, name, tool: tool(r.repo ?? NO_REPO, r.agent) })),
    featuresDoc: r.featuresDoc,
    testing: r.policy,
  }
}

export function viewCheck(_r: Stage07Memory, { def, findings, ...row }: CheckState): CheckView {
  const { key, name, toolId } = def
  const { id, tool, status, summary, progress, durationMs, startedAt, canceled, output, config, costUsd } =
    row
  return {
    ...{ key, id, name, toolId, tool, status, summary, sub: row.sub ?? tool, progress, durationMs },
    ...{ startedAt, canceled, findings: [], open: findings.length, output, config, costUsd },
  }
}
