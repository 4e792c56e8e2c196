/** The vault at a glance: how old its keys are, how many secrets it has, and how many need a new value. */
import { Lock, RefreshCw } from 'lucide-react'
import type { VaultState } from '../../../main/core/bridge/vault'
import { counted } from '../../ui/format'
import { Button, Icon } from '../../ui/kit'
import { isOverdue, keyAge } from './ages'
import styles from './secrets.module.css'
import type { Vault } from './use-vault'

export function VaultCard({ state, vault }: { state: VaultState; vault: Vault }) {
  const { secrets, keyRotationDays, canManage } = state
  // Null when the secrets give no age; the note then explains how values are encrypted instead,
  // and the button below is disabled.
  const keyAgeInDays = keyAge(secrets)
  const overdueCount = secrets.filter(secret => isOverdue(secret, state)).length
  // A stage that reads several secrets counts once: stages 6, 7, 8 and 6, 8, 10 make 4, not 6.
  const readingStages = new Set(secrets.flatMap(({ stages }) => stages)).size
  // Tells this button's own work from other operations: its own shows as loading, while another
  // one in progress just disables it.
  const isRotating = vault.busy === 'master'
  return (
    <section aria-label="Vault" className={styles.vault}>
      <span data-tone="success" className={styles.seal}>
        <Icon icon={Lock} size={18} />
      </span>
      <div className={styles.vaultWords}>
        <strong className={styles.vaultTitle}>
          Vault sealed · AES-256-GCM, keys held by the Plovin Platform
        </strong>
        <p className={styles.note}>
          {keyAgeInDays === null
            ? 'Each value gets its own key, encrypted with one derived from your Plovin key.'
            : rotationText(keyAgeInDays, keyRotationDays)}
        </p>
      </div>
      <Stat value={secrets.length} label={secrets.length === 1 ? 'secret' : 'secrets'} />
      <Stat value={overdueCount} label="rotation overdue" tone={overdueCount > 0 ? 'warning' : undefined} />
      <Stat value={readingStages} label={readingStages === 1 ? 'stage reading' : 'stages reading'} />
      <Button
        icon={RefreshCw}
        loading={isRotating}
        disabled={!canManage || keyAgeInDays === null || (vault.busy !== null && !isRotating)}
        onClick={vault.rotateMasterKey}
      >
        Rotate master key
      </Button>
    </section>
  )
}

/**
 * With an age of 12 days and a rotation every 90, this says that the key was rotated 12 days ago
 * and that 90 − 12 = 78 days remain. An age of 0 reads “today”.
 */
function rotationText(keyAgeInDays: number, keyRotationDays: number): string {
  const rotated = keyAgeInDays === 0 ? 'today' : `${counted(keyAgeInDays, 'day')} ago`
  // Never below 0: an age of 95 days with a rotation every 90 gives 0 days, not −5.
  const remainingDays = Math.max(0, keyRotationDays - keyAgeInDays)
  return `Master key rotated ${rotated}. Next automatic rotation in ${counted(remainingDays, 'day')}.`
}

const Stat = ({ value, label, tone }: { value: number; label: string; tone?: 'warning' }) => (
  <div className={styles.stat}>
    <div data-tone={tone} className={styles.figure}>
      {value}
    </div>
    <div className={styles.note}>{label}</div>
  </div>
)
