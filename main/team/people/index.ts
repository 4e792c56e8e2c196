// Offers the members of the workspace, their conversations and their presence to the screens.

import { handle } from '../../core/bridge/handlers'
import { TeamChannels } from '../../core/bridge/team'
import { shell } from '../../core/shell'
import { onSessionChange, onWorkspaceSwitch } from '../../session'
import { markConversationRead } from '../notices'
import {
  conversation,
  listConversations,
  markRead,
  member,
  openConversation,
  overview,
  readMessages,
  sendMessage,
  tellTyping,
} from './conversations'
import { pickFiles, saveFile, upload } from './files'
import { goOffline, leaveWorkspace, report, watchPower } from './presence'
import { filePreview } from './previews'
import { noteShown } from './viewing'

export {
  listConversations,
  observeConversations,
  overview as teamOverview,
  readMessages,
} from './conversations'
export { viewedConversation } from './viewing'

/** Called once, at start-up. */
export function registerPeople(): void {
  handle(TeamChannels.overview, overview)
  // The first argument is the window, not something the screen sends. It is dropped here, but
  // `pickFiles` and `saveFile` are passed as they are, since they open their dialogs over it.
  handle(TeamChannels.member, (_, id) => member(id))
  // Each successful read also goes to the observer, unless the workspace has changed meanwhile.
  handle(TeamChannels.conversations, listConversations)
  handle(TeamChannels.open, (_, target) => openConversation(target))
  handle(TeamChannels.conversation, (_, id) => conversation(id))
  // The query may be missing or odd: without a limit 50 messages are read, a limit of 500 becomes
  // 100, and `before` wins over `after`.
  handle(TeamChannels.messages, (_, id, query) => readMessages(id, query))
  handle(TeamChannels.send, (_, id, input) => sendMessage(id, input))
  handle(TeamChannels.read, (_, id, messageId) => {
    // The notices are told first, without waiting for the service. The screen gets only the answer
    // of `markRead`.
    markConversationRead(id)
    return markRead(id, messageId)
  })
  handle(TeamChannels.typing, (_, id) => tellTyping(id))
  handle(TeamChannels.pickFiles, pickFiles)
  // A token is used up only by a successful upload, so after a failure the same one can be tried
  // again.
  handle(TeamChannels.upload, (_, token) => upload(token))
  handle(TeamChannels.saveFile, saveFile)
  handle(TeamChannels.filePreview, (_, id, file) => filePreview(id, file))
  handle(TeamChannels.viewing, noteShown)
  // Whoever signs in next has no conversation open yet.
  onSessionChange(() => noteShown(null, null))

  handle(TeamChannels.presence, (_, seen) => report(seen))
  onWorkspaceSwitch(leaveWorkspace)
  watchPower()
  shell().app.on('before-quit', goOffline)
}
