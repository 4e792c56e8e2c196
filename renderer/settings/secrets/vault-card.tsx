/** How the vault stands: how it is sealed, how much is in it, and what is due for a new value. */
import { Lock, RefreshCw } from 'lucide-react'
import type { VaultState } from '../../../main/core/bridge/vault'
import { counted } from '../../ui/format'
import { Button, Icon } from '../../ui/kit'
import { isOverdue, keyAge } from './ages'
import styles from './secrets.module.css'
import type { Vault } from './use-vault'

export function VaultCard({ state, vault }: { state: VaultState; vault: Vault }) {
  const { secrets, keyRotationDays, canManage } = state
  const age = keyAge(secrets)
  const overdue = secrets.filter(secret => isOverdue(secret, state)).length
  const reading = new Set(secrets.flatMap(({ stages }) => stages)).size
  const rotating = vault.busy === 'master'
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
          {age === null
            ? 'Each value gets its own key, encrypted with one derived from your Plovin key.'
            : `Master key rotated ${age === 0 ? 'today' : `${counted(age, 'day')} ago`}. Next automatic rotation in ${counted(Math.max(0, keyRotationDays - age), 'day')}.`}
        </p>
      </div>
      <Stat value={secrets.length} label={secrets.length === 1 ? 'secret' : 'secrets'} />
      <Stat value={overdue} label="rotation overdue" tone={overdue > 0 ? 'warning' : undefined} />
      <Stat value={reading} label={reading === 1 ? 'stage reading' : 'stages reading'} />
      <Button
        icon={RefreshCw}
        loading={rotating}
        disabled={!canManage || age === null || (vault.busy !== null && !rotating)}
        onClick={vault.rotateMasterKey}
      >
        Rotate master key
      </Button>
    </section>
  )
}

const Stat = ({ value, label, tone }: { value: number; label: string; tone?: 'warning' }) => (
  <div className={styles.stat}>
    <div data-tone={tone} className={styles.figure}>
      {value}
    </div>
    <div className={styles.note}>{label}</div>
  </div>
)
