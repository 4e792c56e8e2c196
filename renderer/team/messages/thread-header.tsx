/** The header of the open conversation: whom it is with, what they work on, and buttons that lead there. */
import { Copy, Layers, RotateCw, Users } from 'lucide-react'
import type { TeamConversation, TeamMember } from '../../../main/team/records'
import { useCopied } from '../../ui/data'
import { counted, pad2, roleLabel } from '../../ui/format'
import { Button, Icon, MenuItem, RowMenu, StatusDot } from '../../ui/kit'
import { PRESENCE, ProjectAvatar, TeamAvatar } from '../common'
import styles from './messages.module.css'

/**
 * Draws the header in one of two forms, chosen by the kind of the conversation. A project shows
 * its repository and the size of the workspace, and its button opens the project. Otherwise the
 * other person's presence, role and current work are shown, and the button leads to their stage.
 * The title comes from the conversation and not from the member, so the header still has a name
 * when that person has left. The component keeps no data of its own and reports every click
 * through its props.
 */
interface ThreadHeaderProps {
  conversation: TeamConversation
  /** The other person in a direct conversation. Null if they have left the workspace. */
  member: TeamMember | null
  /**
   * Used for project conversations only, where everyone in the workspace takes part.
   */
  memberCount: number
  /**
   * Can be called only while the member has current work: the button is disabled without it.
   */
  onOpenStage: () => void
  onOpenProject: () => void
  onShowTeam: () => void
  onRefresh: () => void
  /** Gets the address that was copied, or null if it couldn't be copied. */
  onCopied: (email: string | null) => void
}

export function ThreadHeader(props: ThreadHeaderProps) {
  const { conversation, member } = props
  // The project can be missing even in a project conversation. The title then stands in for its
  // name in the avatar, and the repository is left out.
  const { title, kind, project } = conversation
  const { copy } = useCopied()
  return (
    <header className={styles.head}>
      {kind === 'project' ? (
        <ProjectAvatar name={project?.name ?? title} size="lg" />
      ) : (
        <TeamAvatar name={title} size="lg" presence={member?.presence.status ?? 'offline'} />
      )}
      <div className={styles.headWords}>
        <h2 title={title} className={styles.title}>
          {title}
        </h2>
        <div className={styles.subline}>
          {kind === 'project' ? (
            <AboutProject repository={project?.repository} memberCount={props.memberCount} />
          ) : (
            <AboutMember member={member} />
          )}
        </div>
      </div>
      {kind === 'project' ? (
        <Button variant="ghost" icon={Layers} onClick={props.onOpenProject}>
          Open project
        </Button>
      ) : (
        <Button
          variant="ghost"
          icon={Layers}
          disabled={!member?.work}
          title={member?.work ? undefined : 'Not working on a project right now'}
          onClick={props.onOpenStage}
        >
          Open their stage
        </Button>
      )}
      <RowMenu label="More">
        <MenuItem icon={Users} label="Show on Team" onClick={props.onShowTeam} />
        {kind === 'direct' && member && (
          <MenuItem
            icon={Copy}
            label="Copy e-mail address"
            note={member.email}
            onClick={async () => props.onCopied((await copy(member.email)) ? member.email : null)}
          />
        )}
        <MenuItem icon={RotateCw} label="Refresh" onClick={props.onRefresh} />
      </RowMenu>
    </header>
  )
}

/**
 * The repository is optional, and its separating dot is drawn only together with it, so the line
 * never ends in a lone dot.
 */
const AboutProject = ({ repository, memberCount }: { repository?: string; memberCount: number }) => (
  <>
    <Icon icon={Users} size={13} />
    <span className={styles.standing}>Everyone in the workspace · {counted(memberCount, 'member')}</span>
    {repository && (
      <>
        <span>·</span>
        <span title={repository} className={styles.repository}>
          {repository}
        </span>
      </>
    )}
  </>
)

function AboutMember({ member }: Pick<ThreadHeaderProps, 'member'>) {
  // Someone who has left the workspace has no presence, and is shown as offline without a role.
  const presence = member ? PRESENCE[member.presence.status] : PRESENCE.offline
  const work = member?.work
  // Without a stage number this is a falsy value, which the filter in the next step removes. A
  // stage without a name is shown by its number alone.
  const stage = work?.stageNumber && [pad2(work.stageNumber), work.stageName].filter(Boolean).join(' ')
  // Somebody at work in project Atlas without a stage gives just "Atlas". With a stage, its number
  // and name follow after a dot. Without any work the value is undefined, and the whole part with
  // its icon disappears.
  const workPlace = work && [work.projectName, stage].filter(Boolean).join(' · ')
  return (
    <>
      <StatusDot tone={presence.tone} className={styles.standing} />
      <span className={styles.standing}>
        {[presence.label, member && roleLabel(member)].filter(Boolean).join(' · ')}
      </span>
      {workPlace && (
        <>
          <span>·</span>
          <Icon icon={Layers} size={13} />
          <span title={workPlace} className={styles.cut}>
            {workPlace}
          </span>
        </>
      )}
    </>
  )
}
