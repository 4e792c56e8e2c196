// The secrets of one installation, made at its first start and never shipped.

import { randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, renameSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../common/node/replace-file'
import { KEY_LOST } from '../../common/refusals'
import type { KeyStore } from '../../main/shell/types'
import type { GatewaySecret, Keys } from '../house'
import { hashOf } from '../house'
import { Refusal } from '../http/refusal'
import type { Db } from '../storage/records'

/** Each stored secret has this many characters at least. A shorter one is damaged. */
const KEY_LENGTH = 32
const KEYS_FILE = 'keys.json'
const GATEWAY_FILE = 'gateway-key.json'

/**
 * Reads the keys of the installation in this folder. The first start makes them. `signing` signs the tokens that prove who asks, and
 * `api` only tells installations apart.
 */
export function installationKeys(folder: string): Keys {
  const file = join(folder, KEYS_FILE)
  return (
    readSecret<Keys>(file, ['signing', 'api']) ??
    writeSecret(file, { signing: randomBytes(32).toString('hex'), api: randomBytes(16).toString('hex') })
  )
}

/**
 * The secret that every person's gateway key is made from. The vault's secrets are sealed under those keys, so this
 * one lies in a file of its own, sealed by the system's key store where there is one.
 */
export function gatewaySecret(folder: string, keyStore?: () => KeyStore): GatewaySecret {
  const file = join(folder, GATEWAY_FILE)

  let reading: Promise<string> | null = null
  /** Reads the file once. After a failure, the next call tries again. */
  function read(): Promise<string> {
    reading ??= readOrMakeGatewaySecret(file, keyStore).catch(error => {
      reading = null
      throw error
    })
    return reading
  }

  async function replaceIfLost(): Promise<void> {
    try {
      await read()
    } catch (error) {
      if (!(error instanceof Refusal) || error.code !== KEY_LOST) throw error
      const time = new Date().toISOString().replace(/\D/g, '')
      renameSync(file, join(folder, `gateway-key-until-${time}.json`))
      await read()
    }
  }

  let replacing: Promise<void> | null = null
  return {
    read,
    beginAnew() {
      replacing ??= replaceIfLost().finally(() => {
        replacing = null
      })
      return replacing
    },
  }
}

/** What lies in the gateway secret's file: the secret itself, or in base64 what the system's key store made of it. */
type StoredSecret = { key: string } | { sealed: string }

/** Without a file there is no secret yet, and a new one is made. */
async function readOrMakeGatewaySecret(file: string, getKeyStore?: () => KeyStore): Promise<string> {
  const stored = readSecret<StoredSecret>(file, ['key'], ['sealed'])
  const keyStore = getKeyStore?.()
  if (!stored) {
    const key = randomBytes(32).toString('hex')
    writeSecret(file, (await sealWith(keyStore, key)) ?? { key })
    return key
  }
  if (!('key' in stored)) return unsealWith(keyStore, stored.sealed)

  // It was stored while there was no key store, or a locked one.
  // Secrets that are added from now on rely on its being sealed.
  try {
    const sealed = await sealWith(keyStore, stored.key)
    if (sealed) writeSecret(file, sealed)
  } catch (error) {
    console.warn('[services] The key of the secrets still lies open:', error)
  }
  return stored.key
}

/** Undefined when there is no key store that is open. */
async function sealWith(keyStore: KeyStore | undefined, key: string): Promise<StoredSecret | undefined> {
  if (!(await keyStore?.available())) return undefined
  const sealed = await keyStore?.seal(key)
  return sealed && { sealed: Buffer.from(sealed).toString('base64') }
}

async function unsealWith(keyStore: KeyStore | undefined, sealed: string): Promise<string> {
  const key = await keyStore?.open(Buffer.from(sealed, 'base64')).catch(() => undefined)
  if (key) return key
  if (keyStore && !(await keyStore.available())) {
    throw new Refusal(
      'key_unavailable',
      'The system’s key store didn’t open your key. Unlock it and try again. Where there is none, install one first, such as GNOME Keyring.',
    )
  }
  // The store is open. When it still can't unseal this, the key that sealed it is no longer there.
  throw new Refusal(
    KEY_LOST,
    'It was sealed with a key that this system’s key store doesn’t have: the store was reset, or the data came from elsewhere. Begin anew in the secrets vault; your secrets then need their values again.',
  )
}

/**
 * Throws when the folder's keys aren't those that the database was begun with. A team's database may be on another
 * machine than the folder: with a new folder, the server would go on with new keys, and hide what happened.
 */
export async function mustBelongTogether(db: Db, folder: string, keys: Keys, gateway: GatewaySecret) {
  // A secret that can't be read isn't compared: nobody can use it anyway.
  const secrets = { [KEYS_FILE]: keys.signing, [GATEWAY_FILE]: await gateway.read().catch(() => null) }
  for (const [file, secret] of Object.entries(secrets)) {
    if (!secret) continue
    const fingerprint = hashOf(`fingerprint ${secret}`)
    await db
      .insertInto('installation_keys')
      .values({ file, fingerprint })
      .onConflict(conflict => conflict.doNothing())
      .execute()
    const first = await db
      .selectFrom('installation_keys')
      .select('fingerprint')
      .where('file', '=', file)
      .executeTakeFirstOrThrow()
    if (first.fingerprint !== fingerprint) {
      throw new Error(
        `The database was begun with another ${file} than the one in ${folder}. Put that one there, or use its folder: without it nobody can read their secrets.`,
      )
    }
  }
}

/**
 * What the file holds, or null when there is no such file yet. Each
 * form is a list of fields: the file must have all those of one form.
 */
function readSecret<T>(file: string, ...forms: string[][]): T | null {
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
  try {
    const stored = JSON.parse(text)
    const isWhole = (field: string) => typeof stored[field] === 'string' && stored[field].length >= KEY_LENGTH
    if (forms.some(fields => fields.every(isWhole))) return stored
  } catch {}
  // A damaged file isn't replaced: new keys would sign everybody
  // out, or make their secrets unreadable, and hide what happened.
  throw new Error(`${file} is damaged. Put it back from a backup of the folder.`)
}

function writeSecret<T>(file: string, secret: T): T {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
  replaceFile(file, JSON.stringify(secret), { mode: 0o600 })
  return secret
}
