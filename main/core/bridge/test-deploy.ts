// Stage 08, the deployment to the test environment.

import type { DeployStepKey, StepLine } from '../../deploy/records'
import type { SetupInput } from '../../stages/common/deploying/setup/records'
import type { Stage08View } from '../../stages/test-deploy/records'
import type { Result } from '../result'
import { ask, channels, news } from './operations'

/** A `mark` stands for what the user saw when they clicked. If there is something newer by then, the click is refused. */
export const Stage08Channels = channels('stage08:', {
  state: ask<(projectId: string, refresh?: boolean) => Result<Stage08View>>(),
  saveSetup: ask<(projectId: string, setup: SetupInput) => Result<Stage08View>>(),
  start: ask<(projectId: string) => Result<Stage08View>>(),
  resume: ask<(projectId: string) => Result<Stage08View>>(),
  retry: ask<(projectId: string) => Result<Stage08View>>(),
  rollback: ask<(projectId: string, mark: string) => Result<Stage08View>>(),
  cancel: ask<(projectId: string) => Result<Stage08View>>(),
  approve: ask<(projectId: string, note: string | null, mark: string) => Result<Stage08View>>(),
  stepLog: ask<(projectId: string, key: DeployStepKey) => Result<StepLine[]>>(),
  downloadLogs: ask<(projectId: string) => Result<string | null>>(),
  deployPhase: ask<(projectId: string, phase: number) => Result<Stage08View>>(),
  diagnose: ask<(projectId: string) => Result<Stage08View>>(),
  stopDiagnosis: ask<(projectId: string) => Result<Stage08View>>(),
  /** `mends`: the agent is to fix a failed deployment. Then a colleague's computer doesn't pay for the same fix. */
  agentSend: ask<(projectId: string, text: string, mends?: boolean) => Result<Stage08View>>(),
  agentStop: ask<(projectId: string) => Result<Stage08View>>(),
  agentSetVariables: ask<(projectId: string, values: Record<string, string>) => Result<Stage08View>>(),
  agentDeploy: ask<(projectId: string) => Result<Stage08View>>(),
  setAutoFix: ask<(projectId: string, enabled: boolean) => Result<Stage08View>>(),
  stopAutoFix: ask<(projectId: string) => Result<Stage08View>>(),
  event: news<(view: Stage08View) => void>(),
})

/** For a site on Vercel, a domain of the user's own needs a CNAME record with this target. */
export const VERCEL_CNAME = 'cname.vercel-dns.com'
