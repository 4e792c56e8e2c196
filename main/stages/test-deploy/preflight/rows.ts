// What each check answers: rows for the screen, and whether the deployment can succeed at all.

import type { Blocked } from '../drive/later'
import type { PreflightItem } from '../records'

export interface Checked extends Partial<Blocked> {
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

export const blocked = (key: PreflightItem['key'], detail: string, problem = detail): Checked => ({
  rows: [row(key, 'fail', detail)],
  problem,
})
