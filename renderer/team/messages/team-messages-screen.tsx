/** Talk with the people of the workspace: one of them, or everybody about a project. */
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
import { NOT_OPENED, useMissing, useOpenFromAddress, useViewing } from './opening'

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
  const list = useConversations()
  const { projects: cards } = useProjects()
  const openStage = useOpenStage(overview.data?.projects)
  const now = useNow({ everyMs: TICK_MS })
  const [query, setQuery] = useState('')
  const [dialog, setDialog] = useState<'compose' | 'invite' | null>(null)
  const [notice, setNotice] = useState<Notice | null>(null)
  const [savingFile, setSavingFile] = useState<string | null>(null)

  const { members = [], projects = [] } = overview.data ?? {}
  const byId = useMemo(() => new Map(members.map(member => [member.id, member])), [members])
  const listed = list.data?.find(each => each.id === id) ?? null
  const missing = useMissing(listed || list.loading ? null : id)
  const current = listed ?? missing.data

  const refuse = (text: string) => setNotice({ tone: 'danger', text })
  // What failed without a connection can be tried again, and is no longer true.
  useOnReconnect(() => setNotice(last => (last?.tone === 'danger' ? null : last)))
  const starting = useOpenFromAddress(list, refuse)

  // The list begins with the newest.
  const first = list.data?.[0]?.id
  useEffect(() => {
    if (!id && !starting && first) void navigate(conversationPath(first), { replace: true })
  }, [id, starting, first, navigate])
  useViewing(id)
  async function start(target: ConversationTarget): Promise<string | null> {
    const opened = await ask(() => window.plovin!.team.open(target), NOT_OPENED)
    if (!opened.ok) return opened.error.message
    list.set(last => upsert(last, opened.data))
    setDialog(null)
    setQuery('')
    void navigate(conversationPath(opened.data.id))
    return null
  }

  function openAttachment(attachment: MessageAttachment) {
    if (attachment.kind === 'file') return
    const { projectId, projectName, stageNumber } = attachment
    const card = cards.find(each => each.id === projectId)
    if (card) openStage(card, stageNumber)
    else refuse(`${projectName} isn’t available anymore.`)
  }

  async function saveFile(attachment: MessageAttachment) {
    if (attachment.kind !== 'file' || !id) return
    const { fileId, name } = attachment
    setSavingFile(fileId)
    const saved = await ask(
      () => window.plovin!.team.saveFile(id, { fileId, name }),
      `Couldn’t save ${name}.`,
    )
    setSavingFile(null)
    if (!saved.ok) refuse(saved.error.message)
    else if (saved.data) setNotice({ tone: 'success', text: `Saved ${name} to ${saved.data}.` })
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
          members={byId}
          projects={projects}
          query={query}
          onQuery={setQuery}
          onSelect={conversation => void navigate(conversationPath(conversation.id))}
          onStart={target => void start(target).then(failure => failure && refuse(failure))}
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
                  : refuse('Couldn’t copy the address.')
              }
              onNews={news =>
                list.data && list.set(last => last!.map(each => (each.id === news.id ? news : each)))
              }
            />
          ) : list.loading || starting || missing.loading ? (
            <Loading className={styles.middle}>
              {starting || id ? 'Opening the conversation…' : 'Loading…'}
            </Loading>
          ) : missing.error ? (
            <EmptyState
              icon={CircleAlert}
              title="Couldn’t load the conversation"
              description={missing.error}
              actions={
                <Button variant="primary" onClick={missing.reload}>
                  Try again
                </Button>
              }
              className={styles.middle}
            />
          ) : (
            <EmptyState
              icon={MessagesSquare}
              title={id ? 'This conversation isn’t available' : 'Talk to your team'}
              description={
                id
                  ? 'It was removed, or it is between other members. Pick another one or start a new message.'
                  : 'Ask for help, discuss a stage or share an artifact with a teammate — or with everyone working on a project.'
              }
              actions={
                <Button variant="primary" icon={MessageSquarePlus} onClick={compose}>
                  New message
                </Button>
              }
              className={styles.middle}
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
            overview.reload()
          }}
        />
      )}
    </>
  )
}
