// Reads what the stage knows of a project: from the pipeline service, this computer and the logs.

import { ok, type Result } from '../../../core/result'
import type { StageRecord } from '../../common/record'
import type { Stage08Memory } from '../memory'

export function blank(): Omit<Stage08Memory, keyof StageRecord> {
  return {
    upstream: null,
    deployments: [],
    index: {},
    integrations: [],
    since: {},
    events: [],
    lines: new Map(),
    setup: null,
    setupProblem: null,
    host: null,
    facts: {
      host: null,
      proxyManager: null,
      cloudflare: false,
      dockerfile: null,
      exposedPort: null,
      suggestedHostname: null,
      compose: null,
      envExample: null,
      autoHostPorts: [0, 0],
      vercel: null,
      githubActions: null,
    },
    input: null,
    autoTried: false,
    phaseRequest: null,
    diagnosis: null,
    retryAt: null,
    composeModel: null,
    environment: null,
  }
}

export async function load(_r: Stage08Memory): Promise<Result<unknown>> {
  return ok(null)
}

/** After work: what others may have changed meanwhile. */
export async function refresh(_r: Stage08Memory): Promise<void> {}
