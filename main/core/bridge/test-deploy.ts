// Stage 08, the deployment to the test environment.

import type { DeployStepKey } from '../../deploy/records'
import type { SetupChanges, SetupInput, Stage08View, StepLine } from '../../stages/test-deploy/records'
import type { Result } from '../result'

export const Stage08Channels = {
  state: 'stage08:state',
  saveSetup: 'stage08:save-setup',
  start: 'stage08:start',
  resume: 'stage08:resume',
  retry: 'stage08:retry',
  rollback: 'stage08:rollback',
  cancel: 'stage08:cancel',
  approve: 'stage08:approve',
  stepLog: 'stage08:step-log',
  downloadLogs: 'stage08:download-logs',
  deployPhase: 'stage08:deploy-phase',
  diagnose: 'stage08:diagnose',
  stopDiagnosis: 'stage08:stop-diagnosis',
  agentSend: 'stage08:agent-send',
  agentStop: 'stage08:agent-stop',
  agentSetVariables: 'stage08:agent-set-variables',
  agentDeploy: 'stage08:agent-deploy',
  setAutoFix: 'stage08:set-auto-fix',
  stopAutoFix: 'stage08:stop-auto-fix',
  event: 'stage08:event',
} as const

export interface Stage08Requests {
  'stage08:state': (projectId: string, refresh?: boolean) => Result<Stage08View>
  'stage08:save-setup': (projectId: string, setup: SetupInput) => Result<Stage08View>
  'stage08:start': (projectId: string) => Result<Stage08View>
  'stage08:resume': (projectId: string) => Result<Stage08View>
  'stage08:retry': (projectId: string) => Result<Stage08View>
  'stage08:rollback': (projectId: string, mark: string) => Result<Stage08View>
  'stage08:cancel': (projectId: string) => Result<Stage08View>
  'stage08:approve': (projectId: string, note: string | null, mark: string) => Result<Stage08View>
  'stage08:step-log': (projectId: string, key: DeployStepKey) => Result<StepLine[]>
  'stage08:download-logs': (projectId: string) => Result<string | null>
  'stage08:deploy-phase': (projectId: string, phase: number) => Result<Stage08View>
  'stage08:diagnose': (projectId: string) => Result<Stage08View>
  'stage08:stop-diagnosis': (projectId: string) => Result<Stage08View>
  'stage08:agent-send': (projectId: string, text: string) => Result<Stage08View>
  'stage08:agent-stop': (projectId: string) => Result<Stage08View>
  'stage08:agent-set-variables': (projectId: string, values: Record<string, string>) => Result<Stage08View>
  'stage08:agent-deploy': (projectId: string) => Result<Stage08View>
  'stage08:set-auto-fix': (projectId: string, enabled: boolean) => Result<Stage08View>
  'stage08:stop-auto-fix': (projectId: string) => Result<Stage08View>
}

/** What agents may change or suggest, as people read it. */
export const SETUP_LABELS = {
  hostname: 'Test address',
  containerPort: 'Container port',
  smokePaths: 'Smoke test paths',
  dockerfile: 'Dockerfile',
  composeFile: 'Compose file',
  composeService: 'Compose service',
  forwardHost: 'Forward host',
  dnsTarget: 'DNS target',
  proxied: 'Proxy through Cloudflare',
  ports: 'Ports',
  hostPorts: 'Host ports',
  extraHosts: 'Extra hosts',
} satisfies Record<keyof SetupChanges, string> & Partial<Record<keyof SetupInput, string>>

/** Of a product's container, published on its host. */
export const MAX_PORTS = 10
/** Names that its containers find at an address of the user's choice. */
export const MAX_EXTRA_HOSTS = 20

/** Where names of the user's own lead to on Vercel. */
export const VERCEL_CNAME = 'cname.vercel-dns.com'

export interface Stage08Pushes {
  'stage08:event': (view: Stage08View) => void
}
