/** The table of members and invited people, with what an admin can change about each. */
import { Check, ChevronDown, Copy, LifeBuoy, Minus, RefreshCw, Trash2 } from 'lucide-react'
import type { WorkspaceMember } from '../../../main/session/account-records'
import { ROLE_LABEL } from '../../ui/format'
import {
  Avatar,
  Button,
  MenuButton,
  MenuItem,
  Pill,
  RowMenu,
  StatusDot,
  Table,
  TBody,
  TD,
  TH,
  THead,
  TR,
} from '../../ui/kit'
import {
  isExpired,
  isPending,
  isPlovinSupport,
  monthYear,
  nameOf,
  ROLES,
  relativeExpiry,
  statusOf,
} from './members'
import styles from './workspace.module.css'

/**
 * What the table needs to change members. There is one busy value for all rows, so at most one
 * control spins. Its first part is role, copy or resend, followed by the member's id, and the
 * parent has to build it in just that form.
 */
interface MemberActionProps {
  /** The change that is being made, as "role:mbr_lena". */
  busy: string | null
  /**
   * Called only with a role other than the member's present one, as the menu disables that entry.
   */
  onRole: (member: WorkspaceMember, role: WorkspaceMember['role']) => void
  onResend: (member: WorkspaceMember) => void
  /** Copies an invite, so that the user can send it on. Undefined for a workspace on this computer alone. */
  onCopy?: (member: WorkspaceMember) => void
  /**
   * Has no busy key in this table, so the row shows no spinner during a removal.
   */
  onRemove: (member: WorkspaceMember) => void
}

interface MembersTableProps extends MemberActionProps {
  members: WorkspaceMember[]
  /** The user's own member id. */
  ownId: string | undefined
}

/**
 * Looks only at the members and the user's id, and hands everything else on to the rows unchanged.
 * While ownId is undefined, no row is marked as the user's own.
 */
export function MembersTable({ members, ownId, ...actions }: MembersTableProps) {
  return (
    <Table aria-label="Members">
      <THead>
        <tr>
          <TH>Member</TH>
          <TH>Role</TH>
          <TH>Status</TH>
          <TH>Joined</TH>
          <TH aria-label="Actions" />
        </tr>
      </THead>
      <TBody>
        {members.map(member => (
          <MemberRow key={member.id} member={member} isOwn={member.id === ownId} {...actions} />
        ))}
      </TBody>
    </Table>
  )
}

interface MemberRowProps extends MemberActionProps {
  member: WorkspaceMember
  /** Whether the member is the user. */
  isOwn: boolean
}

/**
 * Draws one member. The same test decides about the role menu and the actions, so a row offers
 * both or neither.
 */
function MemberRow({ member, isOwn, ...actions }: MemberRowProps) {
  const isSupport = isPlovinSupport(member)
  // Users can't change their own role or remove themselves here, and the support member can't be
  // changed either. Such rows show the role as a plain pill and leave the last cell empty.
  const canBeChanged = !isOwn && !isSupport
  // This can be the e-mail address itself. The second line is then left out, so that the address
  // doesn't stand there twice.
  const name = nameOf(member)
  const { tone, words } = statusOf(member)
  return (
    <TR aria-label={member.email}>
      <TD className={styles.memberCell}>
        <div className={styles.member}>
          <Avatar name={name} color={isOwn ? 1 : undefined} className={styles.avatar} />
          <div className={styles.memberWords}>
            <div className={styles.memberHead}>
              <span title={name} className={styles.name}>
                {name}
              </span>
              {isOwn && <Pill size="sm">you</Pill>}
              {isSupport && (
                <Pill size="sm" tone="accent" icon={LifeBuoy}>
                  Plovin support
                </Pill>
              )}
            </div>
            {member.email !== name && (
              <div title={member.email} className={styles.email}>
                {member.email}
              </div>
            )}
          </div>
        </div>
      </TD>
      <TD>
        {canBeChanged ? <RoleMenu member={member} {...actions} /> : <Pill>{ROLE_LABEL[member.role]}</Pill>}
      </TD>
      <TD>
        <StatusDot tone={tone}>{words}</StatusDot>
      </TD>
      <TD className={styles.joined}>
        {member.joinedAt ? (
          monthYear(member.joinedAt)
        ) : (
          <Minus size={14} role="img" aria-label="Not joined" />
        )}
      </TD>
      <TD className={styles.actions}>{canBeChanged && <MemberActions member={member} {...actions} />}</TD>
    </TR>
  )
}

/**
 * The spinner needs an exact match: "role:mbr_lena" turns it on in the row with the id mbr_lena
 * and in no other. The present role is ticked and disabled, so picking it can't send a change that
 * changes nothing.
 */
const RoleMenu = ({ member, busy, onRole }: { member: WorkspaceMember } & MemberActionProps) => (
  <MenuButton
    size="sm"
    iconRight={ChevronDown}
    aria-label={`Role of ${member.email}: ${ROLE_LABEL[member.role]}`}
    loading={busy === `role:${member.id}`}
    label={ROLE_LABEL[member.role]}
  >
    {ROLES.map(role => (
      <MenuItem
        key={role}
        label={ROLE_LABEL[role]}
        aside={role === member.role && <Check size={14} aria-label="Current" />}
        disabled={role === member.role}
        onClick={() => onRole(member, role)}
      />
    ))}
  </MenuButton>
)

/**
 * Offers either the buttons for an invite or the menu for removal, depending on whether the member
 * is still pending.
 */
function MemberActions({
  member,
  busy,
  onResend,
  onCopy,
  onRemove,
}: { member: WorkspaceMember } & MemberActionProps) {
  // Resending is there for every pending invite. Copying needs three things: a handler, no e-mail
  // sent, and an invite that hasn't expired. So somebody who got the e-mail has only Resend, and
  // so has somebody whose invite ran out, since that one must be renewed before it is of use.
  if (isPending(member)) {
    return (
      <>
        {onCopy && !member.inviteEmailedAt && !isExpired(member) && (
          <Button
            variant="ghost"
            size="sm"
            icon={Copy}
            aria-label={`Copy the invite to ${member.email}`}
            title="Copy the invite, to pass it on"
            loading={busy === `copy:${member.id}`}
            onClick={() => onCopy(member)}
          />
        )}
        <Button
          variant="ghost"
          size="sm"
          icon={RefreshCw}
          aria-label={`Resend the invite to ${member.email}`}
          title={`Resend the invite (expires ${relativeExpiry(member.inviteExpiresAt)})`}
          loading={busy === `resend:${member.id}`}
          onClick={() => onResend(member)}
        />
      </>
    )
  }
  // Reached only by members who aren't pending, so removing is the one action here.
  return (
    <RowMenu label={`Actions for ${member.email}`}>
      <MenuItem danger icon={Trash2} label="Remove from workspace" onClick={() => onRemove(member)} />
    </RowMenu>
  )
}
