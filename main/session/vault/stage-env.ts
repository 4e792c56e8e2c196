// The environment that a stage's tools and agents get: that of the user's shell, with the secrets that the stage reads.

import type { Env } from '../../core/platform'
import { getShellEnv } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import type { SecretRecord } from '../account-records'
import { open } from './envelope'
import { hide } from './hide'
import { keyOf, listSecrets, type UserKey, userKeys } from './secrets'

interface StageSecrets {
  env: Record<string, string>
  /** The names of secrets that somebody else has sealed, or that can't be opened now. */
  unavailable: string[]
}

/** For each environment that `stageEnv` has made: the secrets in it, by name. */
const secretsByEnv = new WeakMap<Env, Record<string, string>>()

export const secretsGiven = (env: Env): Record<string, string> => secretsByEnv.get(env) ?? {}

/** Never fails: without its secrets, the stage finds out itself what it lacks. */
export async function stageEnv(projectId: string, stage: number): Promise<Env> {
  const readingSecrets = secretsFor(projectId, stage).catch((error: Error) =>
    fail('unreadable', error.message),
  )
  const [shellEnv, secrets] = await Promise.all([getShellEnv(), readingSecrets])
  if (!secrets.ok) {
    console.warn(`[plovin] Stage ${stage} gets no secrets of the vault: ${secrets.error.message}`)
    return shellEnv
  }
  const { env, unavailable } = secrets.data
  if (unavailable.length) console.warn(`[plovin] Stage ${stage} goes without ${unavailable.join(', ')}.`)
  const envWithSecrets = { ...shellEnv, ...env }
  secretsByEnv.set(envWithSecrets, env)
  return envWithSecrets
}

export async function secretsFor(projectId: string, stage: number): Promise<Result<StageSecrets>> {
  const listed = await listSecrets(projectId)
  if (!listed.ok) return listed
  const secretsOfStage = listed.data.filter(secret => secret.stages.includes(stage))
  const result: StageSecrets = { env: {}, unavailable: [] }
  if (!secretsOfStage.length) return ok(result)

  const keys = await userKeys()
  // A project's own secret comes last, in place of one of the workspace with the same name: also when it can't be
  // opened, since the other is not meant for this project.
  for (const secret of secretsOfStage.sort((one, other) => rank(one) - rank(other))) {
    const value = keys.ok ? openSecret(secret, keys.data) : null
    delete result.env[secret.name]
    if (value === null) {
      result.unavailable.push(secret.name)
      continue
    }
    hide(secret.name, value)
    result.env[secret.name] = value
  }
  return ok(result)
}

/**
 * Has all values of the vault replaced wherever they would be shown or sent, also those that no stage has read yet. For the
 * time before somebody else looks on.
 */
export async function hideVault(): Promise<void> {
  for (const { name, value } of await vaultValues()) hide(name, value)
}

/** All secrets that the user can open, whichever stage reads them. */
export async function vaultValues(): Promise<{ name: string; value: string }[]> {
  const [listed, keys] = await Promise.all([listSecrets(), userKeys()])
  if (!listed.ok || !keys.ok) return []
  return listed.data.flatMap(secret => {
    const value = openSecret(secret, keys.data)
    return value === null ? [] : [{ name: secret.name, value }]
  })
}

const rank = ({ scope }: SecretRecord) => (scope === 'project' ? 1 : 0)

/** Null when none of the keys opens the secret. */
function openSecret(secret: SecretRecord, keys: UserKey[]): string | null {
  const userKey = keyOf(secret, keys)
  if (!userKey) return null
  try {
    return open(secret.envelope, userKey.key, secret)
  } catch {
    return null
  }
}
