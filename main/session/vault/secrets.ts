// The vault's secrets as the pipeline service keeps them: sealed, so that it never learns a value.

import { OS } from '../../core/platform'
import { remember } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import type { SecretRecord } from '../account-records'
import { gatewayKey, KEY_LOST } from '../gateway/key'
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
  const key = await gatewayKey()
  if (key.ok) return ok({ key: key.data, keyId: keyIdOf(key.data) })
  const { code, message } = key.error
  return fail(
    code === KEY_LOST ? KEY_LOST : 'key_unavailable',
    `${OS.ThisDevice} can’t read your Plovin Platform key: ${message}`,
  )
}

/** Settings rather than secrets. Documents are full of them: hidden there, they would be given away. */
const ORDINARY = ['production', 'development', 'localhost', 'workspace', 'postgres']

/** So long a line of a key is as good as the key. */
const TELLING_LINE = 20

/** Keeps a value out of everything that is logged, shown or sent, also where a key is printed line by line. */
export function hide(name: string, value: string): void {
  if (ORDINARY.includes(value.trim())) return
  remember(name, value)
  const lines = value.split(/[\r\n]+/).map(line => line.trim())
  if (lines.length === 1) return
  for (const line of lines) {
    if (line.length >= TELLING_LINE && !line.startsWith('-----')) remember(name, line)
  }
}
