// What the rest of the main process may use of the stages that plan the build and carry it out.

import { setSecretsLoader } from '../../git'
import { registerStage } from '../../pipeline'
import { secretsToGuard } from './agent/leaks'
import { stage06 } from './operations'
import { stage05 } from './plan/operations'

export type { RunTurn } from './agent/ending'
export { leakReason, leaksIn } from './agent/leaks'
export { parseOutcome, replyText } from './agent/outcome'
export { COMMON_RULES, NO_GIT_RULE } from './agent/sections'
export { GIT_GUARDS, READS_ONLY, REVIEW_TURN } from './agent/tools'
export {
  createCheck,
  createFindings,
  createFixTask,
  dismissFinding,
  listChecks,
  listFindings,
  rerunCheck,
  resolveFinding,
  updateCheck,
} from './findings/client'
export {
  commitFix,
  commitMended,
  type FixResult,
  fixFinding,
  fixSubject,
  mendWithAgent,
  notCommitted,
} from './findings/fix'
export { deployTarget } from './operations/pull-request'
export { documentsIn, readablePaths } from './turns/documents'

export function registerBuildStages(): void {
  // A commit that has one of these secrets' values in it isn't pushed.
  setSecretsLoader(secretsToGuard)
  registerStage('phase_breakdown', stage05)
  registerStage('implementation', stage06)
}
