/** The secrets that stages get as environment variables. Values go in, and never come out again. */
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

type Filter = 'all' | SecretView['scope']
type Asking = { what: 'new' } | { what: 'rotate' | 'delete'; secret: SecretView }

const FILTERS: { value: Filter; label: string }[] = [
  { value: 'all', label: 'All' },
  { value: 'workspace', label: 'Workspace' },
  { value: 'project', label: 'Project' },
]

export function SecretsVaultScreen() {
  const vault = useVault()
  const { state, loading, error, notice, clearError, clearNotice } = vault
  const [filter, setFilter] = useState<Filter>('all')
  const [asking, setAsking] = useState<Asking | null>(null)
  const close = () => setAsking(null)

  const canManage = state?.canManage ?? false
  const within = (scope: Filter) =>
    (state?.secrets ?? []).filter(secret => scope === 'all' || secret.scope === scope)
  const isEmpty = state?.secrets.length === 0
  const newSecret = {
    icon: Plus,
    children: 'New secret',
    disabled: !canManage || state?.keyError != null,
    onClick: () => setAsking({ what: 'new' }),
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
            count: state ? within(option.value).length : undefined,
          }))}
        />
      }
    >
      <SettingsActions>
        <Button
          variant="primary"
          title={state && !canManage ? 'Only admins add secrets.' : undefined}
          {...newSecret}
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

      {!state ? (
        <Missing
          loading={loading}
          words={{ loading: 'Opening the vault…', failed: 'Couldn’t load the vault.' }}
          onRetry={vault.reload}
        />
      ) : (
        <>
          <VaultCard state={state} vault={vault} />
          {isEmpty ? (
            <EmptyState
              icon={KeyRound}
              title="No secrets yet"
              description={`Add the tokens and keys your stages need. Each value is encrypted on ${OS.thisDevice} before it leaves it, and is never shown again.`}
              actions={canManage && <Button {...newSecret} />}
            />
          ) : (
            <SecretsTable
              secrets={within(filter)}
              state={state}
              canManage={canManage}
              onRotate={secret => setAsking({ what: 'rotate', secret })}
              onDelete={secret => setAsking({ what: 'delete', secret })}
            />
          )}
          <p className={styles.remark}>
            <Icon icon={Info} size={13} />
            Secrets are redacted from logs, artifacts and Claude Code transcripts. Admins can rotate or
            delete; product builders can only reference them.
          </p>
        </>
      )}

      {asking?.what === 'new' && <NewSecretDialog vault={vault} onClose={close} />}
      {asking?.what === 'rotate' && <RotateDialog vault={vault} secret={asking.secret} onClose={close} />}
      {asking?.what === 'delete' && <DeleteDialog vault={vault} secret={asking.secret} onClose={close} />}
    </SettingsPage>
  )
}
