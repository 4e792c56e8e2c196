// What each check of the preflight answers: rows for the screen, and why the deployment can't succeed, if it can't.

import type { Blocked } from '../drive/hooks'
import type { PreflightItem } from '../records'

export interface CheckResult extends Partial<Blocked> {
  rows: PreflightItem[]
}

const LABELS: Record<PreflightItem['key'], string> = {
  work: 'Approved work',
  host: 'Test host',
  host_ports: 'Host ports',
  proxy: 'Nginx Proxy Manager',
  dns: 'Cloudflare',
  tls: 'HTTPS',
  variables: 'Variables',
  port: 'Container port',
}

export const row = (
  key: PreflightItem['key'],
  status: PreflightItem['status'],
  detail: string,
  label = LABELS[key],
): PreflightItem => ({ key, label, status, detail })

/** A check that keeps the deployment from beginning. `problem` is the longer text, for the deployment's error. */
export const failedCheck = (key: PreflightItem['key'], detail: string, problem = detail): CheckResult => ({
  rows: [row(key, 'fail', detail)],
  problem,
})
