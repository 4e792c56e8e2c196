// The vault's secrets as the pipeline service keeps them: sealed, so that it never learns a value.

import { KEY_LOST } from '../../../common/refusals'
import { OS } from '../../core/platform'
import { fail, ok, type Result } from '../../core/result'
import type { SecretRecord } from '../account-records'
import { vaultKey } from '../gateway/key'
import { call } from '../service/client'
import { keyIdOf } from './envelope'

export interface UserKey {
  key: string
  keyId: string
}

/** With a project, those that its stages may read. */
export const listSecrets = (projectId?: string) =>
  call<SecretRecord[]>('GET', projectId ? `/secrets?${new URLSearchParams({ projectId })}` : '/secrets')

/** What opens the signed-in user's own secrets. */
export async function userKey(): Promise<Result<UserKey>> {
  const key = await vaultKey()
  if (key.ok) return ok({ key: key.data, keyId: keyIdOf(key.data) })
  const { code, message } = key.error
  return fail(
    code === KEY_LOST ? KEY_LOST : 'key_unavailable',
    `${OS.ThisDevice} can’t read your Plovin Platform key: ${message}`,
  )
}
