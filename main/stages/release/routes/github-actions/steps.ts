// The way to production by the repository's own workflow: the deployment's own steps, of which each release begins with none done.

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
  // A plan may be made of an earlier release's, whose run has deployed nothing of this one.
  context.plan.githubActions = undefined
  return selectWorkflow(context, pace)
}

export const ACTIONS_STEPS = {
  github_actions_workflow: context => selectForRelease(context),
  github_actions_run: context => runDeployWorkflow(context),
  create_dns: context => actionsDns(context),
  smoke_test: context => actionsSmokeTest(context),
} satisfies Record<string, ReleaseStep>
