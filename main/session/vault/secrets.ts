// The vault's secrets as the pipeline service keeps them: sealed, so that it never learns a value.

import { keyIdOf } from '../../../common/node/vault-key-id'
import { KEY_LOST } from '../../../common/refusals'
import { OS } from '../../core/platform'
import { fail, ok, type Result } from '../../core/result'
import type { SecretRecord } from '../account-records'
import { vaultKeys } from '../gateway/key'
import { call } from '../service/client'

export interface UserKey {
  key: string
  keyId: string
}

/** All secrets of the workspace, or those that the stages of a project may read. */
export const listSecrets = (projectId?: string) =>
  call<SecretRecord[]>('GET', projectId ? `/secrets?${new URLSearchParams({ projectId })}` : '/secrets')

/**
 * The keys that open secrets for the signed-in user. New values are sealed with the first one: in a team, everybody who runs
 * stages has that.
 */
export async function userKeys(): Promise<Result<UserKey[]>> {
  const keys = await vaultKeys()
  if (keys.ok) return ok(keys.data.map(key => ({ key, keyId: keyIdOf(key) })))
  const { code, message } = keys.error
  return fail(
    code === KEY_LOST ? KEY_LOST : 'key_unavailable',
    `${OS.ThisDevice} can’t read your Plovin Platform key: ${message}`,
  )
}

/** The key that opens this secret. Undefined: none of them does. */
export const keyOf = ({ envelope }: SecretRecord, keys: UserKey[]): UserKey | undefined =>
  keys.find(({ keyId }) => keyId === envelope.keyId)
