/** How old the secrets' values and keys are, in whole days. */
import type { SecretView, VaultState } from '../../../main/core/bridge/vault'

const DAY = 86_400_000

const ageDays = (time: string) => Math.floor((Date.now() - Date.parse(time)) / DAY)

/** Whether the secret is due for a new value. */
export const isOverdue = ({ rotatedAt }: SecretView, { rotationDays }: VaultState) =>
  ageDays(rotatedAt) > rotationDays

/** The age of the oldest key among those that the user can open. Null if the user can open no secret. */
export function keyAge(secrets: SecretView[]): number | null {
  const ownSecrets = secrets.filter(({ usable }) => usable)
  return ownSecrets.length > 0
    ? Math.max(...ownSecrets.map(({ keyRotatedAt }) => ageDays(keyRotatedAt)))
    : null
}
