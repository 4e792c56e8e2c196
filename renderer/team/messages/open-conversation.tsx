/** The open conversation: its header, its messages, and the field for a new one. */
import { useEffect, useMemo } from 'react'
import type { MessageAttachment, TeamConversation, TeamOverview } from '../../../main/team/records'
import { useProjects, useStable } from '../../ui/data'
import { firstName } from '../../ui/format'
import { useSelectedProject, useWorkspace } from '../../ui/session'
import { Composer } from './composer/composer'
import { asRead } from './conversations'
import { MessageList } from './thread/message-list'
import type { Me } from './thread/outbox'
import { useThread } from './thread/use-thread'
import { ThreadHeader } from './thread-header'

interface OpenConversationProps {
  conversation: TeamConversation
  overview: TeamOverview | null
  savingFile: string | null
  /**
   * The stage number is null when the project is opened from the header, and a number when a
   * teammate's current stage is.
   */
  onOpen: (project: { id: string; name: string; repository: string }, stageNumber: number | null) => void
  onOpenAttachment: (attachment: MessageAttachment) => void
  onSaveFile: (attachment: MessageAttachment) => void
  onShowTeam: () => void
  onRefresh: () => void
  onCopied: (email: string | null) => void
  /** Called with the conversation as it is now, when the list still has an older state of it. */
  onUpdated: (conversation: TeamConversation) => void
}

/** The user as the author of messages. Null if they aren't a member of the workspace. */
function useMe(): Me | null {
  const { me } = useWorkspace()
  const id = me?.membership?.id
  // A display name made only of spaces trims to an empty string and so falls through to the email,
  // since || skips empty strings where ?? would keep them.
  const name = me?.user.displayName?.trim() || me?.membership?.email || ''
  // Keeps the same object until the id or the name changes, so a render alone doesn't hand
  // useThread a new author.
  return useMemo(() => (id ? { id, name } : null), [id, name])
}

/**
 * One thread state feeds both halves: the list shows its messages and offers retry and discard,
 * while the composer sends and reports typing through it. The overview may still be null, in which
 * case there are no members and no names to mention.
 */
export function OpenConversation({ conversation, overview, ...props }: OpenConversationProps) {
  const { id, kind, title, memberId, project } = conversation
  const me = useMe()
  const thread = useThread(id, me)
  const { projects } = useProjects()
  const { selected } = useSelectedProject()

  const members = overview?.members
  const member = members?.find(each => each.id === memberId) ?? null
  const memberNames = useMemo(() => members?.map(({ displayName }) => displayName) ?? [], [members])
  // Leaves the user out of the composer's members, whereas memberNames keeps them, so mentions of
  // the user are still recognised in messages. The composer gets the conversation's member first;
  // comparing by identity is enough to avoid listing them twice, as both come from the same array.
  const otherMembers = members?.filter(({ isYou }) => !isYou) ?? []

  // Skips messages that exist only on this side, so an unsent one at the end can't count as the
  // latest. Undefined while there are no others.
  const latestMessage = thread.messages.findLast(({ local }) => !local)
  const updateList = useStable(props.onUpdated)
  // Runs again whenever the list is loaded: that answer may still have the conversation as unread.
  useEffect(() => {
    // asRead has to return the very same object when there is nothing to change. An update brings
    // a new conversation prop, which runs this effect again, and the identity check is what ends
    // that cycle.
    const readConversation = asRead(conversation, latestMessage)
    if (readConversation !== conversation) updateList(readConversation)
  }, [conversation, latestMessage, updateList])

  // Does nothing when the conversation has no known member or that member has no current work.
  const openStageOfMember = () => {
    const { work } = member ?? {}
    if (!work) return
    const { projectId, projectName, repository, stageNumber } = work
    props.onOpen({ id: projectId, name: projectName, repository }, stageNumber)
  }

  // The useStable calls among the props are hooks, so this return must be reached on every render;
  // an early return above it would change their order. The composer's default project is the
  // conversation's own, then the one the member works on, then the selected one. Writing is off
  // for a user without a membership, and while the thread loads or has failed.
  return (
    <>
      <ThreadHeader
        conversation={conversation}
        member={member}
        memberCount={members?.length ?? 0}
        onOpenStage={openStageOfMember}
        onOpenProject={() => project && props.onOpen(project, null)}
        onShowTeam={props.onShowTeam}
        onRefresh={() => {
          // The messages belong to the thread here, the conversation and overview to the parent,
          // so a refresh has to ask both.
          thread.reload()
          props.onRefresh()
        }}
        onCopied={props.onCopied}
      />
      <MessageList
        {...thread}
        meId={me?.id ?? null}
        names={memberNames}
        emptyHint={
          kind === 'project'
            ? `Everyone in the workspace sees this channel. Share a stage or an artifact of ${project?.name ?? 'the project'} to get eyes on it.`
            : `Say hi to ${firstName(title)} — or share a stage or artifact you want them to look at.`
        }
        savingFile={props.savingFile}
        onLoadOlder={thread.loadOlder}
        onRetry={useStable(thread.retry)}
        onDiscard={useStable(thread.discard)}
        onReload={thread.reload}
        onOpenAttachment={useStable(props.onOpenAttachment)}
        onSaveFile={useStable(props.onSaveFile)}
      />
      <Composer
        conversationId={id}
        placeholder={
          kind === 'project' ? `Message the ${project?.name ?? title} team…` : `Message ${firstName(title)}…`
        }
        disabled={!me || thread.loading || thread.error !== null}
        members={member ? [member, ...otherMembers.filter(each => each !== member)] : otherMembers}
        projects={projects}
        defaultProjectId={project?.id ?? member?.work?.projectId ?? selected?.id ?? null}
        onTyping={thread.notifyTyping}
        onSend={thread.send}
      />
    </>
  )
}
