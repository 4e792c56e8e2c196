/** Lets the user pick a teammate or a project to talk to. */
import { MessageSquarePlus } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { ConversationTarget, TeamMember, TeamProject } from '../../../main/team/records'
import { roleLabel } from '../../ui/format'
import { Button, Dialog, InlineAlert, SearchInput } from '../../ui/kit'
import { PRESENCE, ProjectAvatar, sortMembers, TeamAvatar } from '../common'
import { InviteButton } from '../people/invite-button'
import styles from './messages.module.css'

interface NewConversationDialogProps {
  /**
   * Includes the user's own entry, which is why the dialog compares the length with 1 to tell
   * whether anybody else is there.
   */
  members: readonly TeamMember[]
  projects: readonly TeamProject[]
  /**
   * Runs on Cancel and when the Dialog itself asks to close, but not after a successful open,
   * where onOpen has done the closing.
   */
  onClose: () => void
  /** Answers why the conversation couldn't be opened. When it answers null, it has closed the dialog. */
  onOpen: (target: ConversationTarget) => Promise<string | null>
  onInvite: () => void
}

/**
 * A click on a person or a project ends in the same open function, with a target that holds either
 * a memberId or a projectId. The lists are filtered anew on each render from the props and the
 * query, so they follow changes in either without state of their own.
 */
export function NewConversationDialog({
  members,
  projects,
  onClose,
  onOpen,
  onInvite,
}: NewConversationDialogProps) {
  const [query, setQuery] = useState('')
  // While true, it marks the dialog as busy and disables every choice, so a second conversation
  // can't be picked before the first request is answered.
  const [isOpening, setIsOpening] = useState(false)
  const [error, setError] = useState<string | null>(null)

  // An empty query, or one of spaces only, becomes the empty string, which every text includes, so
  // both lists then show in full.
  const searchText = query.trim().toLowerCase()
  const matches = (text: string) => text.toLowerCase().includes(searchText)
  // The email takes part in the search although the row doesn't show it, so a person can be found
  // by an address that differs from their name.
  const matchingPeople = sortMembers(members, 'name').filter(
    ({ isYou, displayName, email }) => !isYou && matches(`${displayName} ${email}`),
  )
  const matchingProjects = projects.filter(({ name, repository }) => matches(`${name} ${repository}`))

  async function open(target: ConversationTarget) {
    setIsOpening(true)
    // Clears the failure of an earlier attempt, so that the alert doesn't stand beside a new one
    // still under way.
    setError(null)
    const failure = await onOpen(target)
    setIsOpening(false)
    // A text appears in the alert and leaves the dialog open with the query intact, ready for
    // another try. Null shows nothing.
    setError(failure)
  }

  // With at most one member the footer offers an invitation and the empty list says nobody else is
  // there. With two or more, an empty list means that the search found no one.
  return (
    <Dialog
      icon={MessageSquarePlus}
      title="New message"
      subtitle="Talk to a teammate, or to everyone about a project."
      busy={isOpening}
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
          {matchingPeople.length === 0 && (
            <p className={styles.nobody}>
              {members.length <= 1 ? 'Nobody else in the workspace yet.' : 'Nobody matches.'}
            </p>
          )}
          <ul>
            {matchingPeople.map(member => {
              // The note joins the role and the presence label with a dot. A status without an
              // entry in PRESENCE gives undefined, which the filter drops, so no separator is left
              // hanging.
              const { id, displayName, presence } = member
              return (
                <Choice
                  key={id}
                  avatar={<TeamAvatar name={displayName} size="lg" presence={presence.status} />}
                  name={displayName}
                  disabled={isOpening}
                  onClick={() => open({ memberId: id })}
                >
                  <span className={styles.choiceNote}>
                    {[roleLabel(member), PRESENCE[presence.status]?.label].filter(Boolean).join(' · ')}
                  </span>
                </Choice>
              )
            })}
          </ul>
          <h3 className={styles.label}>Project teams</h3>
          {matchingProjects.length === 0 && (
            <p className={styles.nobody}>{projects.length ? 'No project matches.' : 'No projects yet.'}</p>
          )}
          <ul>
            {matchingProjects.map(({ id, name, repository }) => (
              <Choice
                key={id}
                avatar={<ProjectAvatar name={name} size="lg" />}
                name={`${name} · team`}
                disabled={isOpening}
                onClick={() => open({ projectId: id })}
              >
                <span className={styles.choiceRepository}>{repository}</span>
              </Choice>
            ))}
          </ul>
        </div>
      </div>
    </Dialog>
  )
}

interface ChoiceProps {
  avatar: ReactNode
  name: string
  disabled: boolean
  onClick: () => void
  /** The line below the name. */
  children: ReactNode
}

/**
 * One row for both lists: the caller supplies the avatar and the second line, which is role and
 * presence for a person and the repository for a project.
 */
const Choice = ({ avatar, name, disabled, onClick, children }: ChoiceProps) => (
  <li>
    <button type="button" disabled={disabled} className={styles.choice} onClick={onClick}>
      {avatar}
      <span className={styles.choiceWords}>
        <span title={name} className={styles.choiceName}>
          {name}
        </span>
        {children}
      </span>
    </button>
  </li>
)
