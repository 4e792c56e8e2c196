/** The conversation with the agent about the deployment. Its field is always there, at the foot of the rail. */
import type { LoadedStage08 } from '../use-stage08'

export interface AgentChatProps {
  s: LoadedStage08
  /** The conversation is on show, and has all the height over its field. */
  open: boolean
  /** Puts it on show, as when something is sent from the field. */
  onOpen: () => void
}

/** This isn’t built yet. */
export const AgentChat = (_: AgentChatProps) => null
