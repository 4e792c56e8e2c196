// Offers the conversations with AI teammates to the screens. A teammate answers, changes documents, and passes on what a person decides.

import { AgenticTeamChannels as Channels } from '../../core/bridge/agentic-team'
import { handle, push } from '../../core/bridge/handlers'
import { shell } from '../../core/shell'
import { guardWork } from '../../core/work-guard'
import { onRemoved } from '../../session'
import { speak } from './speech'
import { approveStageOf, resetTalk, stageInReview, stopTalking, talkTurn } from './turn'

/** Called once, at start-up. */
export function registerTalk(): void {
  handle(Channels.talk, (_, teammateId, text) =>
    talkTurn(teammateId, text, {
      // Only what a person has written at the window can lead to an approval.
      person: true,
      onActivity: activity => push(Channels.activity, { teammateId, activity }),
    }),
  )
  handle(Channels.inReview, (_, teammateId) => stageInReview(teammateId))
  handle(Channels.approve, (_, teammateId) => approveStageOf(teammateId))
  handle(Channels.resetTalk, (_, teammateId) => resetTalk(teammateId))
  handle(Channels.speak, (_, text) => speak(text))
  // Whoever quits the application doesn't have to wait for a conversation.
  const stop = () => stopTalking()
  guardWork(() => [], stop)
  shell().app.on('will-quit', stop)
  // Somebody who was removed from a workspace has no teammates there to talk with any more.
  onRemoved(stopTalking)
}
