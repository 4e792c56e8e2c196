/** The table of secrets: everything about them except their values. */
import { Building2, Folder, KeyRound, RefreshCw, Trash2, TriangleAlert } from 'lucide-react'
import type { SecretView, VaultState } from '../../../main/core/bridge/vault'
import { shortAgo, stagesCell } from '../../integrations/catalog'
import { OS, usualStage } from '../../ui/format'
import { Button, cx, Icon, type KitIcon, Pill, Table, TBody, TD, TH, THead, TR } from '../../ui/kit'
import { isOverdue } from './ages'
import styles from './secrets.module.css'

/**
 * Renders one row for each secret and reports clicks on its two actions to the parent, which gets
 * the whole secret. The table itself changes nothing. The vault's state decides what a row can't
 * know from its secret: whether the value is overdue and whether a key error prevents encrypting.
 * The permission and the callbacks pass through the table unchanged. In the row they become an
 * obstacle for each button: a text disables the button and explains why, null enables it.
 */
interface SecretActions {
  /**
   * False disables both actions in every row, but the secrets stay listed.
   */
  canManage: boolean
  onRotate: (secret: SecretView) => void
  onDelete: (secret: SecretView) => void
}

interface SecretsTableProps extends SecretActions {
  secrets: SecretView[]
  state: VaultState
}

/**
 * `actions` collects the permission and both callbacks for the rows. The text for an empty list
 * spans six columns and has to follow the number of headings.
 */
export const SecretsTable = ({ secrets, state, ...actions }: SecretsTableProps) => (
  <Table aria-label="Secrets">
    <THead>
      <tr>
        <TH>Secret</TH>
        <TH>Scope</TH>
        <TH>Read by stages</TH>
        <TH>Last rotated</TH>
        <TH className={styles.updater}>Updated by</TH>
        <TH aria-label="Actions" />
      </tr>
    </THead>
    <TBody>
      {secrets.map(secret => (
        <SecretRow
          key={secret.id}
          secret={secret}
          overdue={isOverdue(secret, state)}
          keyError={state.keyError}
          {...actions}
        />
      ))}
      {secrets.length === 0 && (
        <TR>
          <TD colSpan={6} className={styles.none}>
            No secrets in this scope.
          </TD>
        </TR>
      )}
    </TBody>
  </Table>
)

interface SecretRowProps extends SecretActions {
  secret: SecretView
  /**
   * Worked out by the table from the rotation period: with 90 days, a value aged 90 days isn't
   * overdue yet, one aged 91 is.
   */
  overdue: boolean
  /** Why no new value can be encrypted at the moment. Null: it can. */
  keyError: string | null
}

function SecretRow({ secret, overdue, keyError, canManage, onRotate, onDelete }: SecretRowProps) {
  // Only an explicit false in `usable` brings up the warning about a teammate's secret.
  const { name, scope, projectName, stages, rotatedAt, updatedBy, usable } = secret
  // Undefined leaves the tone attribute off. The same tone marks the age and the rotate button, so
  // both point to the overdue value.
  const tone = overdue ? 'warning' : undefined
  // For rotating, this reason comes before the key error, as an admin's right is needed in either
  // case. Deleting encrypts nothing, so a key error doesn't block it.
  const notAllowed = canManage ? null : 'Only admins rotate or delete secrets.'

  return (
    <TR aria-label={name}>
      <TD className={styles.secretCell}>
        <div className={styles.secret}>
          <Icon icon={KeyRound} className={styles.key} />
          <div className={styles.secretWords}>
            <code title={name} className={styles.name}>
              {name}
            </code>
            <div role="img" aria-label="Value hidden" className={styles.masked}>
              <span className={styles.bullets}>{'•'.repeat(16)}</span>
              {name}
            </div>
            {usable === false && (
              <p data-tone="warning" className={styles.foreign}>
                Set by {updatedBy?.name ?? 'a teammate'}: only their {OS.devices} can pass it to stages
              </p>
            )}
          </div>
        </div>
      </TD>
      <TD>
        {scope === 'workspace' ? (
          <Pill icon={Building2}>Workspace</Pill>
        ) : (
          <Pill tone="accent" icon={Folder} title={projectName ?? undefined} className={styles.project}>
            {projectName ?? 'Project'}
          </Pill>
        )}
      </TD>
      <TD className={styles.stages}>
        <code title={stages.map(usualStage).join('\n')}>{stagesCell(stages)}</code>
      </TD>
      <TD>
        <span data-tone={tone} className={cx(styles.age, overdue && styles.toned)}>
          {overdue && <Icon icon={TriangleAlert} size={13} />}
          {shortAgo(rotatedAt)}
        </span>
      </TD>
      <TD className={styles.updater}>{shortName(updatedBy?.name ?? '—')}</TD>
      <TD className={styles.actionsCell}>
        <div className={styles.actions}>
          <IconAction
            label={`Rotate ${name}`}
            icon={RefreshCw}
            tone={tone}
            obstacle={notAllowed ?? keyError}
            onClick={() => onRotate(secret)}
          />
          <IconAction
            label={`Delete ${name}`}
            icon={Trash2}
            obstacle={notAllowed}
            onClick={() => onDelete(secret)}
          />
        </div>
      </TD>
    </TR>
  )
}

interface IconActionProps {
  label: string
  icon: KitIcon
  tone?: 'warning'
  /** Why the user can’t do it. Null: they can. */
  obstacle: string | null
  onClick: () => void
}

/**
 * The tooltip switches to the obstacle when there is one, while the accessible label keeps naming
 * the action. The icon and the click handler arrive through the spread.
 */
const IconAction = ({ label, tone, obstacle, ...button }: IconActionProps) => (
  <Button
    variant="ghost"
    size="sm"
    aria-label={label}
    title={obstacle ?? label}
    data-tone={tone}
    disabled={obstacle !== null}
    className={tone && styles.toned}
    {...button}
  />
)

/** "Ines M." for "Ines Moreau". An e-mail address or a single name stays whole. */
function shortName(name: string) {
  // Trimming first keeps empty words out of the list, so the last word has a first letter to take.
  const words = name.trim().split(/\s+/)
  // "Ines de Moreau" becomes "Ines M.", because middle words are skipped. The dash for an unknown
  // person is a single word and stays as it is.
  return words.length < 2 || name.includes('@') ? name : `${words[0]} ${words.at(-1)![0]}.`
}
