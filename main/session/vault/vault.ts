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

const ROTATION_DAYS = 90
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
 * The services of one computer keep everybody's key beside the secrets, closed by the system's key store. Without one, whoever
 * reads the folder reads the secrets.
 */
async function whyNotSafe(asked: Promise<Result<MeRecord>>): Promise<string | null> {
  const me = await asked
  const { keyStore } = shell()
  if (!me.ok || !me.data?.onOwnComputer || (await keyStore.available())) return null
  return `New secrets can’t be kept: ${keyStore.isLocked() ? OS.lockedKeychain : OS.noKeychain} first.`
}

export async function state(): Promise<Result<VaultState>> {
  const asked = call<MeRecord>('GET', '/me')
  const [listed, keys, me, unsafe] = await Promise.all([listSecrets(), userKeys(), asked, whyNotSafe(asked)])
  if (!listed.ok) return listed
  const canManage = me.ok && me.data?.permissions?.canManageSecrets === true
  const secrets = keys.ok && canManage ? await freshlySealed(listed.data, keys.data) : listed.data
  return ok({
    secrets: secrets.map(secret => {
      const { envelope, ...shown } = secret
      return { ...shown, usable: keys.ok && envelope.ciphertext ? !!keyOf(secret, keys.data) : null }
    }),
    rotationDays: ROTATION_DAYS,
    keyRotationDays: KEY_ROTATION_DAYS,
    keyError: keys.ok ? unsafe : keys.error.message,
    ...(!keys.ok && keys.error.code === KEY_LOST && { keyLost: true }),
    canManage,
  })
}

/** Seals the user's own secrets anew when it was long ago. It can wait: trouble with it keeps nobody from the list. */
async function freshlySealed(secrets: SecretRecord[], keys: UserKey[]): Promise<SecretRecord[]> {
  const own = ownOf(secrets, keys)
  const oldest = Math.min(...own.map(secret => Date.parse(secret.keyRotatedAt)))
  if (!own.length || !(Date.now() - oldest > KEY_ROTATION_DAYS * DAY_MS)) return secrets
  const rewrapped = await rewrap(own, keys)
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
  const secret = listed.data.find(known => known.id === id)
  if (!secret) return fail('not_found', 'Secret not found.')
  return store(value, secret, envelope => call('PUT', path`/secrets/${id}/value`, { envelope, stages }))
}

async function store(
  value: string,
  identity: Identity,
  send: (envelope: SecretEnvelope) => Promise<Result<unknown>>,
): Promise<Result<VaultState>> {
  const unsafe = await whyNotSafe(call('GET', '/me'))
  if (unsafe) return fail('key_store_unavailable', unsafe)
  const keys = await userKeys()
  if (!keys.ok) return keys
  const stored = await send(seal(value, keys.data[0]!.key, identity))
  if (!stored.ok) return stored
  hide(identity.name, value)
  return state()
}

export async function remove(id: string): Promise<Result<VaultState>> {
  const removed = await orGone(call('DELETE', path`/secrets/${id}`))
  return removed.ok ? state() : removed
}

export async function rotateMasterKey(): Promise<Result<VaultState>> {
  const keys = await userKeys()
  if (!keys.ok) return keys
  const listed = await listSecrets()
  if (!listed.ok) return listed
  const rewrapped = await rewrap(ownOf(listed.data, keys.data), keys.data)
  if (!rewrapped.ok) return rewrapped
  const now = await state()
  return now.ok ? ok({ ...now.data, rotated: rewrapped.data }) : now
}

/** With a new key in place of a lost one. The secrets from before stay listed, until they get their values again. */
export async function beginAnew(): Promise<Result<VaultState>> {
  const key = await newKeys()
  return key.ok ? state() : key
}

const ownOf = (secrets: SecretRecord[], keys: UserKey[]) => secrets.filter(secret => keyOf(secret, keys))

/** All of them or none, and each for whom it was: gives how many. */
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
