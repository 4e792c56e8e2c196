/** The table of what each role may do in the workspace. */
import { Check, Minus } from 'lucide-react'
import type { WorkspaceRole } from '../../../main/session/account-records'
import { ROLE_LABEL } from '../../ui/format'
import { Table, TBody, TD, TH, THead, TR } from '../../ui/kit'
import { PRIVILEGES } from './members'
import styles from './workspace.module.css'

/**
 * Header and body both map over the same `roles` array, so every column keeps its place from the
 * head down. The role itself serves as the React key, which means that a role may come only once
 * in the list.
 */
export function PrivilegesTable({ roles }: { roles: WorkspaceRole[] }) {
  return (
    <Table aria-label="Privileges">
      <THead>
        <tr>
          <TH>Privilege</TH>
          {roles.map(({ role }) => (
            <TH key={role}>
              {ROLE_LABEL[role]}
              <code className={styles.roleId}>{role}</code>
            </TH>
          ))}
        </tr>
      </THead>
      <TBody>
        {PRIVILEGES.map(({ label, allows }) => (
          <TR key={label}>
            <TD>{label}</TD>
            {roles.map(({ role, permissions }) => {
              // With `canManageIntegrations` true and `canManageSecrets` undefined, the row for
              // providers and secrets still gets a check: its rule turns down an explicit `false`
              // only.
              const isAllowed = allows(permissions)
              // The capital letter is needed: JSX would take `<mark>` for an HTML tag instead of
              // this variable.
              const Mark = isAllowed ? Check : Minus
              return (
                <TD key={role} className={isAllowed ? styles.yes : styles.no}>
                  <Mark
                    size={14}
                    role="img"
                    aria-label={`${ROLE_LABEL[role]}: ${isAllowed ? 'yes' : 'no'}`}
                  />
                </TD>
              )
            })}
          </TR>
        ))}
      </TBody>
    </Table>
  )
}
