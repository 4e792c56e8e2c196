// The vault's secrets as the pipeline service keeps them: sealed, so that it never learns a value.

import { KEY_LOST } from '../../../common/refusals'
import { OS } from '../../core/platform'
import { remember } from '../../core/process'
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

/**
 * What opens secrets for the signed-in user. The first one seals new values: in a team it is that of everybody who runs
 * stages. Their own still opens what they had sealed before there was one for the team.
 */
export async function userKeys(): Promise<Result<UserKey[]>> {
  const own = await vaultKey()
  if (!own.ok) return unreadable(own.error)
  const shared = await teamKey()
  if (!shared.ok) return unreadable(shared.error)
  const keys = [shared.data, own.data].filter(key => key !== null)
  return ok(keys.map(key => ({ key, keyId: keyIdOf(key) })))
}

/** Null on one person's own computer, and from services that have none. */
async function teamKey(): Promise<Result<string | null>> {
  const answer = await call<{ key: string | null }>('GET', '/secrets/key')
  if (!answer.ok) return answer.error.code === 'not_found' ? ok(null) : answer
  const key = answer.data?.key || null
  if (key) remember('Plovin Platform key', key)
  return ok(key)
}

const unreadable = ({ code, message }: { code: string; message: string }) =>
  fail(
    code === KEY_LOST ? KEY_LOST : 'key_unavailable',
    `${OS.ThisDevice} can’t read your Plovin Platform key: ${message}`,
  )

/** The one that opens this secret, if any does. */
export const keyOf = ({ envelope }: SecretRecord, keys: UserKey[]): UserKey | undefined =>
  keys.find(({ keyId }) => keyId === envelope.keyId)
