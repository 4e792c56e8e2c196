// The secrets screen's side of the vault: values go in, and never come out again.

import { KEY_LOST } from '../../../common/refusals'
import { handle } from '../../core/bridge/handlers'
import type { VaultState } from '../../core/bridge/vault'
import { VaultChannels } from '../../core/bridge/vault'
import { OS } from '../../core/platform'
import { fail, ok, type Result } from '../../core/result'
import { shell } from '../../core/shell'
import type { MeRecord, SecretEnvelope, SecretRecord } from '../account-records'
import { newKeys } from '../gateway/key'
import { call, path } from '../service/client'
import { orGone } from '../service/older-service'
import { type Identity, open, seal } from './envelope'
import { hide } from './hide'
import { type NewSecret, type NewValue, readNewSecret, readNewValue } from './input'
import { keyOf, listSecrets, type UserKey, userKeys } from './secrets'

/** A value that is older is shown as overdue for a new one. */
const ROTATION_DAYS = 90
/** Secrets that were sealed longer ago are sealed anew when somebody who manages them looks at the list. Their values stay. */
const KEY_ROTATION_DAYS = 90
const DAY_MS = 24 * 60 * 60_000

export function registerVaultHandlers(): void {
  handle(VaultChannels.list, state)
  handle(VaultChannels.create, (_, input) => create(input))
  handle(VaultChannels.rotate, (_, id, input) => rotate(String(id), input))
  handle(VaultChannels.remove, (_, id) => remove(String(id)))
  handle(VaultChannels.rotateMasterKey, rotateMasterKey)
  handle(VaultChannels.beginAnew, beginAnew)
}

/**
 * Why no secrets may be added now; null when they may. Services that run on this computer keep everybody's key beside the
 * secrets, and only the system's key store protects it. Without that, whoever reads the folder could read the secrets.
 */
async function whyNotSafe(readingMe: Promise<Result<MeRecord>>): Promise<string | null> {
  const me = await readingMe
  const { keyStore } = shell()
  if (!me.ok || !me.data?.onOwnComputer || (await keyStore.available())) return null
  return `New secrets can’t be kept: ${keyStore.isLocked() ? OS.lockedKeychain : OS.noKeychain} first.`
}

export async function state(): Promise<Result<VaultState>> {
  const readingMe = call<MeRecord>('GET', '/me')
  const [listed, keys, me, notSafe] = await Promise.all([
    listSecrets(),
    userKeys(),
    readingMe,
    whyNotSafe(readingMe),
  ])
  if (!listed.ok) return listed
  const canManage = me.ok && me.data?.permissions?.canManageSecrets === true
  const secrets = keys.ok && canManage ? await freshlySealed(listed.data, keys.data) : listed.data
  return ok({
    secrets: secrets.map(secret => {
      const { envelope, ...fields } = secret
      // Those who run no stages get only the sealed values that they have set themselves. The others are empty.
      const canTell = keys.ok && Boolean(envelope.ciphertext)
      return { ...fields, usable: canTell ? keyOf(secret, keys.data) !== undefined : null }
    }),
    rotationDays: ROTATION_DAYS,
    keyRotationDays: KEY_ROTATION_DAYS,
    keyError: keys.ok ? notSafe : keys.error.message,
    ...(!keys.ok && keys.error.code === KEY_LOST && { keyLost: true }),
    canManage,
  })
}

/**
 * The secrets, after those that the user can open were sealed anew, if that was long ago. When it fails, the list is shown
 * all the same: the next time will do.
 */
async function freshlySealed(secrets: SecretRecord[], keys: UserKey[]): Promise<SecretRecord[]> {
  const ownSecrets = ownOf(secrets, keys)
  const oldestSealing = Math.min(...ownSecrets.map(secret => Date.parse(secret.keyRotatedAt)))
  const isDue = ownSecrets.length > 0 && Date.now() - oldestSealing > KEY_ROTATION_DAYS * DAY_MS
  if (!isDue) return secrets
  const rewrapped = await rewrap(ownSecrets, keys)
  const listed = rewrapped.ok ? await listSecrets() : rewrapped
  return listed.ok ? listed.data : secrets
}

export async function create(input: Partial<NewSecret> | null): Promise<Result<VaultState>> {
  const read = readNewSecret(input)
  if (!read.ok) return read
  const { value, ...secret } = read.data
  return store(value, secret, envelope => call('POST', '/secrets', { ...secret, envelope }))
}

export async function rotate(id: string, input: Partial<NewValue> | null): Promise<Result<VaultState>> {
  const read = readNewValue(input)
  if (!read.ok) return read
  const { value, stages } = read.data
  const listed = await listSecrets()
  if (!listed.ok) return listed
  const secret = listed.data.find(other => other.id === id)
  if (!secret) return fail('not_found', 'Secret not found.')
  return store(value, secret, envelope => call('PUT', path`/secrets/${id}/value`, { envelope, stages }))
}

/** Seals the value, and has `send` bring it to the service. */
async function store(
  value: string,
  identity: Identity,
  send: (envelope: SecretEnvelope) => Promise<Result<unknown>>,
): Promise<Result<VaultState>> {
  const notSafe = await whyNotSafe(call('GET', '/me'))
  if (notSafe) return fail('key_store_unavailable', notSafe)
  const keys = await userKeys()
  if (!keys.ok) return keys
  // The first key is the one that everybody has who runs stages in a team.
  const [sealingKey] = keys.data
  const stored = await send(seal(value, sealingKey!.key, identity))
  if (!stored.ok) return stored
  // From now on, the value is replaced wherever it would be shown.
  hide(identity.name, value)
  return state()
}

export async function remove(id: string): Promise<Result<VaultState>> {
  const removed = await orGone(call('DELETE', path`/secrets/${id}`))
  return removed.ok ? state() : removed
}

/** Seals the user's secrets anew at once. Their values stay, and so does the user's own key. */
export async function rotateMasterKey(): Promise<Result<VaultState>> {
  const keys = await userKeys()
  if (!keys.ok) return keys
  const listed = await listSecrets()
  if (!listed.ok) return listed
  const rewrapped = await rewrap(ownOf(listed.data, keys.data), keys.data)
  if (!rewrapped.ok) return rewrapped
  const newState = await state()
  return newState.ok ? ok({ ...newState.data, rotated: rewrapped.data }) : newState
}

/** Makes a new key in place of one that is lost. The secrets stay listed, and can be used again once they get new values. */
export async function beginAnew(): Promise<Result<VaultState>> {
  const key = await newKeys()
  return key.ok ? state() : key
}

/** The secrets that one of the keys opens. */
const ownOf = (secrets: SecretRecord[], keys: UserKey[]) => secrets.filter(secret => keyOf(secret, keys))

/** Seals all of the secrets anew, or none of them, each with the key that it had. Answers how many there were. */
async function rewrap(secrets: SecretRecord[], keys: UserKey[]): Promise<Result<number>> {
  if (!secrets.length) return ok(0)
  let items: { id: string; envelope: SecretEnvelope; rotatedAt: string }[]
  try {
    items = secrets.map(secret => {
      const { key } = keyOf(secret, keys)!
      const value = open(secret.envelope, key, secret)
      return { id: secret.id, envelope: seal(value, key, secret), rotatedAt: secret.rotatedAt }
    })
  } catch {
    const message = 'A secret couldn’t be opened with your key. Rotate its value instead.'
    return fail('decrypt_failed', message)
  }
  const rewrapped = await call<SecretRecord[]>('POST', '/secrets/rewrap', { items })
  return rewrapped.ok ? ok(rewrapped.data.length) : rewrapped
}
