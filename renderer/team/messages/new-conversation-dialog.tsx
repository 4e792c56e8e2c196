/** Picks a teammate or a project to talk to. */

import { MessageSquarePlus } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { ConversationTarget, TeamMember, TeamProject } from '../../../main/team/records'
import { roleLabel } from '../../ui/format'
import { Button, Dialog, InlineAlert, SearchInput } from '../../ui/kit'
import { PRESENCE, ProjectAvatar, sortMembers, TeamAvatar } from '../common'
import { InviteButton } from '../people/invite-button'
import styles from './messages.module.css'

interface NewConversationDialogProps {
  members: readonly TeamMember[]
  projects: readonly TeamProject[]
  onClose: () => void
  /** Gives the reason when it failed; else the dialog is closed by then. */
  onOpen: (target: ConversationTarget) => Promise<string | null>
  onInvite: () => void
}

export function NewConversationDialog({
  members,
  projects,
  onClose,
  onOpen,
  onInvite,
}: NewConversationDialogProps) {
  const [query, setQuery] = useState('')
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const wanted = query.trim().toLowerCase()
  const people = sortMembers(members, 'name').filter(
    ({ isYou, displayName, email }) => !isYou && `${displayName} ${email}`.toLowerCase().includes(wanted),
  )
  const teams = projects.filter(({ name, repository }) =>
    `${name} ${repository}`.toLowerCase().includes(wanted),
  )

  async function open(target: ConversationTarget) {
    setBusy(true)
    setError(null)
    const failure = await onOpen(target)
    setBusy(false)
    setError(failure)
  }
  const row = (id: string, target: ConversationTarget, avatar: ReactNode, name: string, note: ReactNode) => (
    <li key={id}>
      <button type="button" disabled={busy} className={styles.choice} onClick={() => open(target)}>
        {avatar}
        <span className={styles.choiceWords}>
          <span title={name} className={styles.choiceName}>
            {name}
          </span>
          {note}
        </span>
      </button>
    </li>
  )

  return (
    <Dialog
      icon={MessageSquarePlus}
      title="New message"
      subtitle="Talk to a teammate, or to everyone about a project."
      busy={busy}
      onClose={onClose}
      footer={
        <>
          <Button variant="ghost" onClick={onClose}>
            Cancel
          </Button>
          {members.length <= 1 && <InviteButton onClick={onInvite} />}
        </>
      }
    >
      <div className={styles.picker}>
        <SearchInput label="Search people or projects" value={query} onQuery={setQuery} />
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
        <div className={styles.choices}>
          <h3 className={styles.label}>People</h3>
          {people.length === 0 && (
            <p className={styles.nobody}>
              {members.length <= 1 ? 'Nobody else in the workspace yet.' : 'Nobody matches.'}
            </p>
          )}
          <ul>
            {people.map(member => {
              const { id, displayName, presence } = member
              return row(
                id,
                { memberId: id },
                <TeamAvatar name={displayName} size="lg" presence={presence.status} />,
                displayName,
                <span className={styles.choiceNote}>
                  {[roleLabel(member), PRESENCE[presence.status]?.label].filter(Boolean).join(' · ')}
                </span>,
              )
            })}
          </ul>
          <h3 className={styles.label}>Project teams</h3>
          {teams.length === 0 && (
            <p className={styles.nobody}>{projects.length ? 'No project matches.' : 'No projects yet.'}</p>
          )}
          <ul>
            {teams.map(({ id, name, repository }) =>
              row(
                id,
                { projectId: id },
                <ProjectAvatar name={name} size="lg" />,
                `${name} · team`,
                <span className={styles.choiceRepository}>{repository}</span>,
              ),
            )}
          </ul>
        </div>
      </div>
    </Dialog>
  )
}
