/** Conversations with the people of the workspace: with one of them, or with everybody about a project. */
import { CircleAlert, MessageSquarePlus, MessagesSquare } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { useNavigate, useParams } from 'react-router'
import type { ConversationTarget, MessageAttachment } from '../../../main/team/records'
import { ask, useNow, useOnReconnect, useProjects } from '../../ui/data'
import { conversationPath } from '../../ui/format'
import { Button, EmptyState, InlineAlert, Loading, Topbar } from '../../ui/kit'
import { useOpenStage, useTeamOverview } from '../common'
import { InviteButton } from '../people/invite-button'
import { InviteMemberDialog } from '../people/invite-dialog'
import { upsert } from './conversations'
import { ConversationList, useConversations } from './list/conversation-list'
import styles from './messages.module.css'
import { NewConversationDialog } from './new-conversation-dialog'
import { OpenConversation } from './open-conversation'
import { NOT_OPENED, useOpenFromAddress, useUnlisted, useViewing } from './opening'

/**
 * Shows the list of conversations beside the open one, together with the dialogs for writing to
 * somebody and for inviting. The id in the address decides what is open: a click in the list, a
 * newly started conversation and the fallback to the newest one all navigate, and the next render
 * looks the id up, first in the list and then through a separate request. Results of actions such
 * as saving a file or copying an address share a single notice above the conversation, where a
 * newer one replaces the last. A placeholder takes the place of the conversation while there is
 * none to show.
 */
interface Notice {
  tone: 'success' | 'danger'
  text: string
}

/** How often the times in the list are renewed. */
const TICK_MS = 30_000

export function TeamMessagesScreen() {
  const { conversationId: id = null } = useParams()
  const navigate = useNavigate()
  const overview = useTeamOverview()
  const { members = [], projects = [] } = overview.data ?? {}
  // The clock below draws the screen anew every 30 seconds. The memo hands the list the same map
  // through those renders, as long as the members array itself is the same.
  const membersById = useMemo(() => new Map(members.map(member => [member.id, member])), [members])
  const openStage = useOpenStage(overview.data?.projects)
  const now = useNow({ everyMs: TICK_MS })

  const [query, setQuery] = useState('')
  // One value serves both dialogs, so they can't be open together: inviting from the compose
  // dialog replaces it.
  const [dialog, setDialog] = useState<'compose' | 'invite' | null>(null)
  const [notice, setNotice] = useState<Notice | null>(null)
  const showFailure = (text: string) => setNotice({ tone: 'danger', text })
  // What has failed without a connection can be tried again now.
  useOnReconnect(() => setNotice(last => (last?.tone === 'danger' ? null : last)))
  const { savingFile, openAttachment, saveFile } = useAttachments(id, openStage, setNotice)

  const list = useConversations()
  const listed = list.data?.find(conversation => conversation.id === id) ?? null
  // Gets null while the list is loading, or when it has the conversation, so that nothing is
  // requested twice. For an id c7 that the loaded list lacks, it gets c7. A list that ended in an
  // error has no entries either, so the conversation is then still requested by itself.
  const unlisted = useUnlisted(listed || list.loading ? null : id)
  // The list's copy goes first, because start and onUpdated write their changes there.
  const current = listed ?? unlisted.data
  // Stays true as long as the address names a member or a project. A success replaces that address
  // with the conversation's path, and a failure without a listed conversation clears it.
  const starting = useOpenFromAddress(list, showFailure)

  // Without an id in the address, the newest conversation is opened: it is the first in the list.
  const newestId = list.data?.[0]?.id
  // Must wait for starting: otherwise the newest conversation would take the place of the one that
  // another screen asked for. If that one fails, the cleared address makes this effect run again,
  // and the newest opens under the failure notice. Replacing the history entry matters, since Back
  // would otherwise lead to the address without an id and straight forward again. With an empty
  // list nothing happens.
  useEffect(() => {
    if (!id && !starting && newestId) void navigate(conversationPath(newestId), { replace: true })
  }, [id, starting, newestId, navigate])
  // No notices are given of messages in the conversation that is on the screen.
  useViewing(id)

  /** Answers why the conversation couldn't be opened, or null. */
  async function start(target: ConversationTarget): Promise<string | null> {
    // A failure is returned and not shown here, because the callers differ: the compose dialog
    // receives the text itself, while the list turns it into a notice. The dialog and the search
    // text stay as they were in that case.
    const opened = await ask(() => window.plovin!.team.open(target), NOT_OPENED)
    if (!opened.ok) return opened.error.message
    // Goes before the navigation, so that the new id is found in the list and needs no separate
    // request.
    list.set(last => upsert(last, opened.data))
    setDialog(null)
    setQuery('')
    // Adds a history entry, unlike the automatic openings: the user chose this, and Back returns
    // to the conversation before it.
    void navigate(conversationPath(opened.data.id))
    return null
  }

  const compose = () => setDialog('compose')
  return (
    <>
      <Topbar
        crumbs={[{ label: 'Team', to: '/team' }, { label: 'Messages' }]}
        actions={<InviteButton onClick={() => setDialog('invite')} />}
      />
      <div className={styles.columns}>
        <ConversationList
          conversations={list.data ?? []}
          loading={list.loading || starting}
          error={list.error}
          selectedId={id}
          members={membersById}
          projects={projects}
          query={query}
          onQuery={setQuery}
          onSelect={conversation => void navigate(conversationPath(conversation.id))}
          onStart={target => void start(target).then(failure => failure && showFailure(failure))}
          onNew={compose}
          onRetry={list.reload}
          now={now}
        />
        <section aria-label="Conversation" className={styles.conversation}>
          {notice && (
            <InlineAlert tone={notice.tone} className={styles.notice} onDismiss={() => setNotice(null)}>
              {notice.text}
            </InlineAlert>
          )}
          {current ? (
            <OpenConversation
              key={current.id}
              conversation={current}
              overview={overview.data}
              savingFile={savingFile}
              onOpen={openStage}
              onOpenAttachment={openAttachment}
              onSaveFile={saveFile}
              onShowTeam={() => void navigate('/team')}
              onRefresh={overview.reload}
              onCopied={email =>
                email
                  ? setNotice({ tone: 'success', text: `Copied ${email}.` })
                  : showFailure('Couldn’t copy the address.')
              }
              onUpdated={updated =>
                list.data && list.set(last => last!.map(each => (each.id === updated.id ? updated : each)))
              }
            />
          ) : (
            <NoConversation
              id={id}
              starting={starting}
              loading={list.loading || starting || unlisted.loading}
              error={unlisted.error}
              onRetry={unlisted.reload}
              onCompose={compose}
            />
          )}
        </section>
      </div>
      {dialog === 'compose' && (
        <NewConversationDialog
          members={members}
          projects={projects}
          onClose={() => setDialog(null)}
          onOpen={start}
          onInvite={() => setDialog('invite')}
        />
      )}
      {dialog === 'invite' && (
        <InviteMemberDialog
          onClose={() => setDialog(null)}
          onInvited={text => {
            setDialog(null)
            setNotice({ tone: 'success', text })
            // The overview was loaded before the invitation, so it is fetched again.
            overview.reload()
          }}
        />
      )}
    </>
  )
}

/** What the user can do with the attachments of a conversation: open the stages, and save the files. */
function useAttachments(
  conversationId: string | null,
  openStage: ReturnType<typeof useOpenStage>,
  setNotice: (notice: Notice) => void,
) {
  const { projects } = useProjects()
  const [savingFile, setSavingFile] = useState<string | null>(null)

  function openAttachment(attachment: MessageAttachment) {
    // Files have no stage to open. The early return also narrows the type, which gives access to
    // the project fields below.
    if (attachment.kind === 'file') return
    const { projectId, projectName, stageNumber } = attachment
    // The attachment keeps its own copy of the project's name, so the notice can still name a
    // project that is no longer in the list.
    const project = projects.find(({ id }) => id === projectId)
    if (project) openStage(project, stageNumber)
    else setNotice({ tone: 'danger', text: `${projectName} isn’t available anymore.` })
  }

  async function saveFile(attachment: MessageAttachment) {
    if (attachment.kind !== 'file' || !conversationId) return
    const { fileId, name } = attachment
    // Each file card compares its own file id with this one to show that it is being saved. It is
    // reset before the answer is examined, so a failed or cancelled save ends that state too.
    setSavingFile(fileId)
    const saved = await ask(
      () => window.plovin!.team.saveFile(conversationId, { fileId, name }),
      `Couldn’t save ${name}.`,
    )
    setSavingFile(null)
    if (!saved.ok) setNotice({ tone: 'danger', text: saved.error.message })
    // Without a path, the user has closed the dialog.
    else if (saved.data) setNotice({ tone: 'success', text: `Saved ${name} to ${saved.data}.` })
  }

  return { savingFile, openAttachment, saveFile }
}

interface NoConversationProps {
  /** The id in the address, if there is one. */
  id: string | null
  /** Another screen has sent the user here for a conversation, and it is still being opened. */
  starting: boolean
  /**
   * True while the list, a conversation named by another screen, or the separately requested one
   * is on its way.
   */
  loading: boolean
  /**
   * Stays null when the service says that the conversation doesn't exist or isn't the user's. Only
   * failures that leave the matter open come here.
   */
  error: string | null
  onRetry: () => void
  onCompose: () => void
}

/** Stands in the place of the open conversation when there is none. */
function NoConversation({ id, starting, loading, error, onRetry, onCompose }: NoConversationProps) {
  // Comes first, because a missing conversation means nothing before the requests are done: the
  // texts below would claim too early that it isn't available.
  if (loading) {
    return (
      <Loading className={styles.middle}>{starting || id ? 'Opening the conversation…' : 'Loading…'}</Loading>
    )
  }
  if (error) {
    return (
      <EmptyState
        icon={CircleAlert}
        title="Couldn’t load the conversation"
        description={error}
        actions={
          <Button variant="primary" onClick={onRetry}>
            Try again
          </Button>
        }
        className={styles.middle}
      />
    )
  }
  // With an id, the service has answered that there is no such conversation for this user. Without
  // one, there was no newest conversation to fall back to.
  return (
    <EmptyState
      icon={MessagesSquare}
      title={id ? 'This conversation isn’t available' : 'Talk to your team'}
      description={
        id
          ? 'It was removed, or it is between other members. Pick another one or start a new message.'
          : 'Ask for help, discuss a stage or share an artifact with a teammate — or with everyone working on a project.'
      }
      actions={
        <Button variant="primary" icon={MessageSquarePlus} onClick={onCompose}>
          New message
        </Button>
      }
      className={styles.middle}
    />
  )
}
