/** How old values and keys are, in whole days. */

import type { SecretView, VaultState } from '../../../main/core/bridge/vault'

const DAY = 86_400_000

const ageDays = (time: string) => Math.floor((Date.now() - Date.parse(time)) / DAY)

export const isOverdue = ({ rotatedAt }: SecretView, { rotationDays }: VaultState) =>
  ageDays(rotatedAt) > rotationDays

/** The age of the oldest key that seals one of the user's own secrets; null when they have none. */
export function keyAge(secrets: SecretView[]): number | null {
  const own = secrets.filter(({ usable }) => usable)
  return own.length > 0 ? Math.max(...own.map(({ keyRotatedAt }) => ageDays(keyRotatedAt))) : null
}
