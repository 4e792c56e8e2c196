// Where the stage stands, and what keeps its results from being approved.

import type { Stage07Memory } from './memory'
import type { Stage07Phase } from './records'

export function gateReasons(_r: Stage07Memory): string[] {
  return ['Run the checks first.']
}

export function stagePhase(_r: Stage07Memory): Stage07Phase {
  return 'not_started'
}
