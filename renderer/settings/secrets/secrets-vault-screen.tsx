/** The vault of secrets, which stages get as environment variables. Their values can be replaced, but never read. */
import { Info, KeyRound, Plus } from 'lucide-react'
import { useState } from 'react'
import type { SecretView } from '../../../main/core/bridge/vault'
import { OS } from '../../ui/format'
import { Button, EmptyState, Icon, InlineAlert, SegmentedControl } from '../../ui/kit'
import { Missing, Notice } from '../notices'
import { SettingsActions, SettingsPage } from '../page'
import { DeleteDialog } from './delete-dialog'
import { NewSecretDialog } from './new-secret-dialog'
import { RotateDialog } from './rotate-dialog'
import styles from './secrets.module.css'
import { SecretsTable } from './secrets-table'
import { useVault } from './use-vault'
import { VaultCard } from './vault-card'

/**
 * A secret's own scope, or `all`, which is no scope and lets each secret through.
 */
type Filter = 'all' | SecretView['scope']
/**
 * The dialog that is open. Rotating and deleting need a secret, so the type rules out opening
 * those without one, while `new` has none to carry.
 */
type OpenDialog = { kind: 'new' } | { kind: 'rotate' | 'delete'; secret: SecretView }

const FILTERS: { value: Filter; label: string }[] = [
  { value: 'all', label: 'All' },
  { value: 'workspace', label: 'Workspace' },
  { value: 'project', label: 'Project' },
]

/**
 * `useVault` holds the data and the operations; this component holds just the filter and the open
 * dialog. When an operation succeeds, its answer becomes the new `state`, from which the card, the
 * counts and the table are drawn again. Until there is a `state`, `Missing` takes the place of
 * card and table, while the notices stay outside that choice and show either way.
 */
export function SecretsVaultScreen() {
  const vault = useVault()
  const { state, loading, error, notice, clearError, clearNotice } = vault
  const [filter, setFilter] = useState<Filter>('all')
  // One value for the three dialogs, so two can't be open together. Setting it to null unmounts
  // the open one, and its component state goes with it.
  const [dialog, setDialog] = useState<OpenDialog | null>(null)
  const close = () => setDialog(null)

  // False until the vault has loaded, so nothing is offered too early. The button's title waits
  // for `state` as well, or it would tell an admin while loading that only admins add secrets.
  const canManage = state?.canManage ?? false
  // Takes the scope as an argument because it serves twice: with the chosen filter for the table,
  // and with each option for its count. So the counts stay the same whichever filter is chosen.
  const secretsWithin = (scope: Filter) =>
    (state?.secrets ?? []).filter(secret => scope === 'all' || secret.scope === scope)
  // Shared by the button at the top and the one in the empty vault, so both are disabled under the
  // same conditions. A key error disables them too, since a new value couldn't be kept then.
  const newSecretButton = {
    icon: Plus,
    children: 'New secret',
    disabled: !canManage || state?.keyError != null,
    onClick: () => setDialog({ kind: 'new' }),
  }

  return (
    <SettingsPage
      title="Secrets vault"
      subtitle="Encrypted values injected into stages as environment variables. Values are write-only: they can be rotated, never read back."
      aside={
        <SegmentedControl
          label="Filter secrets"
          value={filter}
          onChange={setFilter}
          options={FILTERS.map(option => ({
            ...option,
            count: state ? secretsWithin(option.value).length : undefined,
          }))}
        />
      }
    >
      <SettingsActions>
        <Button
          variant="primary"
          title={state && !canManage ? 'Only admins add secrets.' : undefined}
          {...newSecretButton}
        />
      </SettingsActions>
      <Notice tone="danger" text={error} onDismiss={clearError} />
      <Notice tone="success" text={notice} onDismiss={clearNotice} />
      {state?.keyError && (
        <InlineAlert
          tone="warning"
          actions={
            state.keyLost &&
            canManage && (
              <Button size="sm" loading={vault.busy === 'anew'} onClick={vault.beginAnew}>
                Begin anew
              </Button>
            )
          }
        >
          {state.keyError}
        </InlineAlert>
      )}

      {state ? (
        <>
          <VaultCard state={state} vault={vault} />
          {state.secrets.length === 0 ? (
            <EmptyState
              icon={KeyRound}
              title="No secrets yet"
              description={`Add the tokens and keys your stages need. Each value is encrypted on ${OS.thisDevice} before it leaves it, and is never shown again.`}
              actions={canManage && <Button {...newSecretButton} />}
            />
          ) : (
            <SecretsTable
              secrets={secretsWithin(filter)}
              state={state}
              canManage={canManage}
              onRotate={secret => setDialog({ kind: 'rotate', secret })}
              onDelete={secret => setDialog({ kind: 'delete', secret })}
            />
          )}
          <p className={styles.remark}>
            <Icon icon={Info} size={13} />
            Secrets are redacted from logs, artifacts and Claude Code transcripts. Admins can rotate or
            delete; product builders can only reference them.
          </p>
        </>
      ) : (
        <Missing
          loading={loading}
          words={{ loading: 'Opening the vault…', failed: 'Couldn’t load the vault.' }}
          onRetry={vault.reload}
        />
      )}

      {dialog?.kind === 'new' && <NewSecretDialog vault={vault} onClose={close} />}
      {dialog?.kind === 'rotate' && <RotateDialog vault={vault} secret={dialog.secret} onClose={close} />}
      {dialog?.kind === 'delete' && <DeleteDialog vault={vault} secret={dialog.secret} onClose={close} />}
    </SettingsPage>
  )
}
