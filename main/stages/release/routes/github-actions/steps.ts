// The steps of a release through the repository's own workflow. They are those of the test deployment.

import {
  actionsDns,
  actionsSmokeTest,
  runDeployWorkflow,
  selectWorkflow,
} from '../../../../deploy/github-actions/steps'
import type { StepResult } from '../../../../deploy/steps/records'
import type { Pace } from '../../../../deploy/steps/retry'
import type { ReleaseContext, ReleaseStep } from '../records'

export function selectForRelease(context: ReleaseContext, pace: Pace = {}): Promise<StepResult> {
  // The plan may be that of an earlier release, with its run of the workflow. This release needs a new run.
  context.plan.githubActions = undefined
  return selectWorkflow(context, pace)
}

export const ACTIONS_STEPS = {
  github_actions_workflow: context => selectForRelease(context),
  github_actions_run: context => runDeployWorkflow(context),
  create_dns: context => actionsDns(context),
  smoke_test: context => actionsSmokeTest(context),
} satisfies Record<string, ReleaseStep>
