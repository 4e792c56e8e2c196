/** Who is in the workspace or invited to it, with what an admin can change about each. */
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

interface Actions {
  busy: string | null
  onRole: (member: WorkspaceMember, role: WorkspaceMember['role']) => void
  onResend: (member: WorkspaceMember) => void
  /** Missing where there is no letter to pass on. */
  onCopy?: (member: WorkspaceMember) => void
  onRemove: (member: WorkspaceMember) => void
}

interface MembersTableProps extends Actions {
  members: WorkspaceMember[]
  /** The user's own member id. */
  ownId: string | undefined
}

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
          <MemberRow key={member.id} member={member} own={member.id === ownId} {...actions} />
        ))}
      </TBody>
    </Table>
  )
}

function MemberRow({ member, own, ...actions }: { member: WorkspaceMember; own: boolean } & Actions) {
  const support = isPlovinSupport(member)
  const fixed = own || support
  const name = nameOf(member)
  const { tone, words } = statusOf(member)
  return (
    <TR aria-label={member.email}>
      <TD className={styles.memberCell}>
        <div className={styles.member}>
          <Avatar name={name} color={own ? 1 : undefined} className={styles.avatar} />
          <div className={styles.memberWords}>
            <div className={styles.memberHead}>
              <span title={name} className={styles.name}>
                {name}
              </span>
              {own && <Pill size="sm">you</Pill>}
              {support && (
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
      <TD>{fixed ? <Pill>{ROLE_LABEL[member.role]}</Pill> : <RoleMenu member={member} {...actions} />}</TD>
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
      <TD className={styles.actions}>{!fixed && <MemberActions member={member} {...actions} />}</TD>
    </TR>
  )
}

const RoleMenu = ({ member, busy, onRole }: { member: WorkspaceMember } & Actions) => (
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

function MemberActions({ member, busy, onResend, onCopy, onRemove }: { member: WorkspaceMember } & Actions) {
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
  return (
    <RowMenu label={`Actions for ${member.email}`}>
      <MenuItem danger icon={Trash2} label="Remove from workspace" onClick={() => onRemove(member)} />
    </RowMenu>
  )
}
