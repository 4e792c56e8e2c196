/** The conversation that is read and written now. */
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
  onOpen: (project: { id: string; name: string; repository: string }, stageNumber: number | null) => void
  onOpenAttachment: (attachment: MessageAttachment) => void
  onSaveFile: (attachment: MessageAttachment) => void
  onShowTeam: () => void
  onRefresh: () => void
  onCopied: (email: string | null) => void
  /** What the list doesn't know of it yet. */
  onNews: (conversation: TeamConversation) => void
}

/** The user, as others see them in a conversation; null for who isn't a member. */
function useMe(): Me | null {
  const { me } = useWorkspace()
  const id = me?.membership?.id
  const name = me?.user.displayName?.trim() || me?.membership?.email || ''
  return useMemo(() => (id ? { id, name } : null), [id, name])
}

export function OpenConversation({ conversation, overview, ...on }: OpenConversationProps) {
  const { id, kind, title, memberId, project } = conversation
  const me = useMe()
  const thread = useThread(id, me)
  const { projects } = useProjects()
  const { selected } = useSelectedProject()
  const members = overview?.members
  const member = members?.find(each => each.id === memberId) ?? null
  const names = useMemo(() => members?.map(({ displayName }) => displayName) ?? [], [members])
  const others = members?.filter(({ isYou }) => !isYou) ?? []

  const latest = thread.messages.findLast(({ local }) => !local)
  const tell = useStable(on.onNews)
  // An answer that was on its way to the list would undo it: so each is looked at.
  useEffect(() => {
    const now = asRead(conversation, latest)
    if (now !== conversation) tell(now)
  }, [conversation, latest, tell])

  const about = project?.name
  const openWork = () => {
    const { work } = member ?? {}
    if (!work) return
    const { projectId, projectName, repository, stageNumber } = work
    on.onOpen({ id: projectId, name: projectName, repository }, stageNumber)
  }

  return (
    <>
      <ThreadHeader
        conversation={conversation}
        member={member}
        memberCount={members?.length ?? 0}
        onOpenStage={openWork}
        onOpenProject={() => project && on.onOpen(project, null)}
        onShowTeam={on.onShowTeam}
        onRefresh={() => {
          thread.reload()
          on.onRefresh()
        }}
        onCopied={on.onCopied}
      />
      <MessageList
        {...thread}
        meId={me?.id ?? null}
        names={names}
        emptyHint={
          kind === 'project'
            ? `Everyone in the workspace sees this channel. Share a stage or an artifact of ${about ?? 'the project'} to get eyes on it.`
            : `Say hi to ${firstName(title)} — or share a stage or artifact you want them to look at.`
        }
        savingFile={on.savingFile}
        onLoadOlder={thread.loadOlder}
        onRetry={useStable(thread.retry)}
        onDiscard={useStable(thread.discard)}
        onReload={thread.reload}
        onOpenAttachment={useStable(on.onOpenAttachment)}
        onSaveFile={useStable(on.onSaveFile)}
      />
      <Composer
        conversationId={id}
        placeholder={
          kind === 'project' ? `Message the ${about ?? title} team…` : `Message ${firstName(title)}…`
        }
        disabled={!me || thread.loading || thread.error !== null}
        members={member ? [member, ...others.filter(each => each !== member)] : others}
        projects={projects}
        defaultProjectId={project?.id ?? member?.work?.projectId ?? selected?.id ?? null}
        onTyping={thread.notifyTyping}
        onSend={thread.send}
      />
    </>
  )
}
