// What the rest of the main process may use of the AI coding agents and their turns.

export { engineOfModel } from '../core/bridge/agent-labels'
export { composeServices, servicePorts, suggestedService } from './brief/compose'
export { exposedPort, suggestedHostname } from './brief/gather'
export { rememberHostPlatform } from './brief/host-platform'
export { materialWarning } from './brief/material'
export { pipelineBrief, withPipeline } from './brief/pipeline-brief'
export { choiceOf, chooseAgent, ownAgent, resolveAgent, resumeSession } from './choose'
export { codexAvailable, codexSignedIn } from './codex/account'
export { runCodexTurn } from './codex/run'
export { continueOnHarness } from './limits/fallback'
export { rememberHarnessLimit } from './limits/memory'
export { noteAccount } from './limits/signed-out'
export { handInToAgents } from './neighbours'
export { readsFigma } from './offers/figma'
export type { TurnPurpose } from './offers/offer'
export { openInPen, penGuardLine } from './offers/pen-dev'
export { noteDesign, shownDesign } from './offers/shown-design'
export { type IntegrationKit, NO_INTEGRATIONS, stageIntegrations } from './offers/stage-integrations'
export { AGENT_NAME, AGENT_PRODUCT } from './products'
export { replayAnswer } from './program/claude-events'
export { withinCheckout } from './program/turn-text'
export { personaOf, runAgentTurn } from './run-turn'
export { startAgents } from './start'
export { agentsHere, toolsHere } from './tools-here'
export { TurnTracker } from './tracker/tracker'
export {
  type AgentChoice,
  type AgentEngine,
  type AgentTurnOptions,
  type AgentTurnResult,
  endedWith,
  FILE_TOOLS,
  type TurnBlock,
  type TurnEvent,
} from './turn'
