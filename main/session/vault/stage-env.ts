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
  /** Names of those that somebody else has sealed, or that can't be opened now. */
  unavailable: string[]
}

/** What of each environment comes from the vault. */
const given = new WeakMap<Env, Record<string, string>>()

/** The secrets in an environment that `stageEnv` has made, by name. */
export const secretsGiven = (env: Env): Record<string, string> => given.get(env) ?? {}

/** Never fails: without its secrets, the stage finds out itself what it lacks. */
export async function stageEnv(projectId: string, stage: number): Promise<Env> {
  const asked = secretsFor(projectId, stage).catch((error: Error) => fail('unreadable', error.message))
  const [shellEnv, secrets] = await Promise.all([getShellEnv(), asked])
  if (!secrets.ok) {
    console.warn(`[plovin] Stage ${stage} gets no secrets of the vault: ${secrets.error.message}`)
    return shellEnv
  }
  const { env, unavailable } = secrets.data
  if (unavailable.length) console.warn(`[plovin] Stage ${stage} goes without ${unavailable.join(', ')}.`)
  const whole = { ...shellEnv, ...env }
  given.set(whole, env)
  return whole
}

export async function secretsFor(projectId: string, stage: number): Promise<Result<StageSecrets>> {
  const listed = await listSecrets(projectId)
  if (!listed.ok) return listed
  const read = listed.data.filter(secret => secret.stages.includes(stage))
  const secrets: StageSecrets = { env: {}, unavailable: [] }
  if (!read.length) return ok(secrets)
  const keys = await userKeys()
  // A project's own secret comes last, in place of one of the workspace with the same name: also when it can't be
  // opened, since the other is not meant for this project.
  for (const secret of read.sort((one, other) => rank(one) - rank(other))) {
    const value = keys.ok ? openedBy(secret, keys.data) : null
    delete secrets.env[secret.name]
    if (value === null) {
      secrets.unavailable.push(secret.name)
      continue
    }
    hide(secret.name, value)
    secrets.env[secret.name] = value
  }
  return ok(secrets)
}

/** Lets nothing of the vault be shown or sent, also what no stage has read yet: somebody else is about to look on. */
export async function hideVault(): Promise<void> {
  for (const { name, value } of await vaultValues()) hide(name, value)
}

/** All that the user can open, whichever stage reads it. */
export async function vaultValues(): Promise<{ name: string; value: string }[]> {
  const [listed, keys] = await Promise.all([listSecrets(), userKeys()])
  if (!listed.ok || !keys.ok) return []
  return listed.data.flatMap(secret => {
    const value = openedBy(secret, keys.data)
    return value === null ? [] : [{ name: secret.name, value }]
  })
}

const rank = ({ scope }: SecretRecord) => (scope === 'project' ? 1 : 0)

function openedBy(secret: SecretRecord, keys: UserKey[]): string | null {
  const known = keyOf(secret, keys)
  if (!known) return null
  try {
    return open(secret.envelope, known.key, secret)
  } catch {
    return null
  }
}
