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

const KEY_LENGTH = 32
const KEYS_FILE = 'keys.json'
const GATEWAY_FILE = 'gateway-key.json'

export function installationKeys(folder: string): Keys {
  const file = join(folder, KEYS_FILE)
  return (
    readSecret<Keys>(file, ['signing', 'api']) ??
    writeSecret(file, { signing: randomBytes(32).toString('hex'), api: randomBytes(16).toString('hex') })
  )
}

/**
 * What every person's gateway key is made from. The vault's secrets are sealed under those keys, so this one lies in
 * a file of its own, closed by the system's key store where there is one.
 */
export function gatewaySecret(folder: string, keyStore?: () => KeyStore): GatewaySecret {
  const file = join(folder, GATEWAY_FILE)

  async function open(): Promise<string> {
    // `sealed` is what the key store made of it, in base64.
    const stored = readSecret<{ key: string } | { sealed: string }>(file, ['key'], ['sealed'])
    const store = keyStore?.()
    const closed = async (key: string) => {
      const sealed = (await store?.available()) ? await store?.seal(key) : undefined
      return sealed && { sealed: Buffer.from(sealed).toString('base64') }
    }
    if (!stored) {
      const key = randomBytes(32).toString('hex')
      writeSecret(file, (await closed(key)) ?? { key })
      return key
    }
    if ('key' in stored) {
      // Made while there was no key store, or a locked one. From then on new secrets count on its being closed away.
      try {
        const sealed = await closed(stored.key)
        if (sealed) writeSecret(file, sealed)
      } catch (error) {
        console.warn('[services] The key of the secrets still lies open:', error)
      }
      return stored.key
    }
    const opened = await store?.open(Buffer.from(stored.sealed, 'base64')).catch(() => undefined)
    if (opened) return opened
    // A store that is open, and still doesn't open this, has another key than the one that closed it.
    if (store && !(await store.available())) {
      const message =
        'The system’s key store didn’t open your key. Unlock it and try again. Where there is none, install one first, such as GNOME Keyring.'
      throw new Refusal('key_unavailable', message)
    }
    const message =
      'It was sealed with a key that this system’s key store doesn’t have: the store was reset, or the data came from elsewhere. Begin anew in the secrets vault; your secrets then need their values again.'
    throw new Refusal(KEY_LOST, message)
  }

  let known: Promise<string> | null = null
  function read(): Promise<string> {
    known ??= open().catch(error => {
      known = null
      throw error
    })
    return known
  }

  async function replace(): Promise<void> {
    try {
      await read()
    } catch (error) {
      if (!(error instanceof Refusal) || error.code !== KEY_LOST) throw error
      renameSync(file, join(folder, `gateway-key-until-${new Date().toISOString().replace(/\D/g, '')}.json`))
      await read()
    }
  }
  let replacing: Promise<void> | null = null
  return {
    read,
    beginAnew() {
      replacing ??= replace().finally(() => {
        replacing = null
      })
      return replacing
    },
  }
}

/**
 * A team's database may be on another machine than the folder. With a folder that is new, the server would go on with
 * keys that are new, too, and hide what happened.
 */
export async function mustBelongTogether(db: Db, folder: string, keys: Keys, gateway: GatewaySecret) {
  // One that can't be opened changes nothing: nobody can use it.
  const secrets = { [KEYS_FILE]: keys.signing, [GATEWAY_FILE]: await gateway.read().catch(() => null) }
  for (const [file, secret] of Object.entries(secrets)) {
    if (!secret) continue
    const fingerprint = hashOf(`fingerprint ${secret}`)
    await db
      .insertInto('installation_keys')
      .values({ file, fingerprint })
      .onConflict(known => known.doNothing())
      .execute()
    const known = await db
      .selectFrom('installation_keys')
      .select('fingerprint')
      .where('file', '=', file)
      .executeTakeFirstOrThrow()
    if (known.fingerprint !== fingerprint) {
      throw new Error(
        `The database was begun with another ${file} than the one in ${folder}. Put that one there, or use its folder: without it nobody can read their secrets.`,
      )
    }
  }
}

/** What the file holds, in one of the given forms; null when there is none yet. */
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
    const whole = (field: string) => typeof stored[field] === 'string' && stored[field].length >= KEY_LENGTH
    if (forms.some(fields => fields.every(whole))) return stored
  } catch {}
  // Not replaced: new keys would sign everybody out, or make their secrets unreadable, and hide what happened.
  throw new Error(`${file} is damaged. Put it back from a backup of the folder.`)
}

function writeSecret<T>(file: string, secret: T): T {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
  replaceFile(file, JSON.stringify(secret), { mode: 0o600 })
  return secret
}
