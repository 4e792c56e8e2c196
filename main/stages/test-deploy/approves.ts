// What a click on "Approve" would approve: this deployment, as it answers at the address now.

import type { Stage08Memory } from './memory'
import { gateReasons } from './record/phase'
import { versionOf } from './record/versions'

export function approves(r: Stage08Memory): { what: string; pieces: unknown } | null {
  const [deployment] = r.deployments
  if (!deployment || gateReasons(r).length) return null
  return { what: versionOf(r, deployment), pieces: [deployment.id, deployment.finishedAt] }
}
