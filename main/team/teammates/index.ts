// Offers the AI teammates of the workspace, and their work, to the screens and to the rest of the team's code.

import { handInToAgents } from '../../agents'
import { AgenticTeamChannels as Channels } from '../../core/bridge/agentic-team'
import { handle } from '../../core/bridge/handlers'
import type { Result } from '../../core/result'
import type { Assignment, AssignmentInput } from '../records'
import {
  assign,
  create,
  crewOverview,
  nudge,
  patchAssignment,
  pause,
  presets,
  remove,
  resume,
  send,
  thread,
  update,
} from './client'
import { teammateForRun } from './persona'

export {
  assign,
  crewOverview,
  nudge,
  observeCrew,
  patchAssignment,
  reply,
  resetThread,
  send,
  thread,
} from './client'
export { isOrchestrated, isOrchestrator } from './orchestrators'
export { teammateForRun }

let onGiven = () => {}

/** Takes the one listener that hears when a person here gives work, or lets a teammate go on. */
export const onWorkGiven = (listener: () => void): void => {
  onGiven = listener
}

/** Tells the listener once the request has succeeded. */
async function tellWhenGiven<T>(pending: Promise<Result<T>>): Promise<Result<T>> {
  const result = await pending
  if (result.ok) onGiven()
  return result
}

/** Gives work for a person at this computer: the teammate begins at once. */
export const giveWork = (input: AssignmentInput): Promise<Result<Assignment>> => tellWhenGiven(assign(input))

/** Called once, at start-up. The conversations in which agents answer are registered in `talk/`. */
export function registerTeammates(): void {
  handInToAgents({ teammateForRun })
  handle(Channels.overview, () => crewOverview())
  handle(Channels.presets, () => presets())
  handle(Channels.create, (_, input) => create(input))
  handle(Channels.update, (_, id, change) => update(id, change))
  handle(Channels.remove, (_, id) => remove(id))
  handle(Channels.pause, (_, id) => pause(id))
  handle(Channels.resume, (_, id) => tellWhenGiven(resume(id)))
  handle(Channels.assign, (_, input) => giveWork(input))
  handle(Channels.patchAssignment, (_, id, change) => patchAssignment(id, change))
  handle(Channels.nudge, (_, id) => nudge(id))
  handle(Channels.thread, (_, id) => thread(id))
  handle(Channels.send, (_, id, text) => send(id, text))
}
