// The one reader and writer of secrets on disk: small JSON files in the user-data folder that only this user's key
// store opens. Names may hold folders, as in "stage08/prj_1.env.bin".

import { mkdirSync, rmSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { dirname, resolve, sep } from 'node:path'
import { replaceFile } from '../../common/node/replace-file'
import { OS } from './platform'
import { fail, ok, type Result } from './result'
import { shell } from './shell'

const KEY_STORE_UNAVAILABLE = 'key_store_unavailable'

/** Nothing when there is no file, when it is damaged or sealed elsewhere, and without a key store. */
export async function readSealedFile(name: string): Promise<unknown> {
  const opened = await openSealedFile(name)
  return opened.ok ? opened.data : undefined
}

/** Sign-ins that can't be sealed. Never on the disk, and gone when the application quits. */
const untilQuit = new Map<string, string>()

/**
 * For what a service has given this application, and gives again when the user signs in again: without a key store it holds until
 * the application quits. Fails when the file couldn't be written for another reason; it holds until then all the same.
 */
export async function keepSignIn(name: string, value: unknown): Promise<Result<null>> {
  const saved = await writeSealedFile(name, value)
  if (saved.ok) return saved
  untilQuit.set(name, JSON.stringify(value))
  return saved.error.code === KEY_STORE_UNAVAILABLE ? ok(null) : saved
}

/** Whether the key store opens. Then it takes what it couldn't before: nobody is told any more that this ends with the application. */
export async function keepsSecrets(): Promise<boolean> {
  if (!(await shell().keyStore.available())) return false
  for (const [name, text] of untilQuit) {
    const sealed = await seal(text)
    // Meanwhile the user may have disconnected.
    if (sealed && untilQuit.get(name) === text) write(name, sealed)
  }
  return true
}

/** Fails while the file can't be opened but may be later: whoever takes that for nothing would replace it. */
export async function openSealedFile(name: string): Promise<Result<unknown>> {
  const held = untilQuit.get(name)
  if (held) return ok(JSON.parse(held))
  try {
    const sealed = await readFile(pathOf(name))
    const { keyStore } = shell()
    if (!(await keyStore.available())) {
      return fail(KEY_STORE_UNAVAILABLE, `Encrypted storage (${OS.keychain}) is locked.`)
    }
    return ok(JSON.parse(await keyStore.open(sealed).catch(() => 'null')) ?? undefined)
  } catch (error) {
    const isGone = error instanceof SyntaxError || (error as NodeJS.ErrnoException).code === 'ENOENT'
    return isGone ? ok(undefined) : fail('read_failed', (error as Error).message)
  }
}

export async function writeSealedFile(name: string, value: unknown): Promise<Result<null>> {
  const sealed = await seal(JSON.stringify(value))
  if (!sealed) return fail(KEY_STORE_UNAVAILABLE, `Encrypted storage (${OS.keychain}) is unavailable.`)
  return write(name, sealed)
}

function write(name: string, sealed: Uint8Array): Result<null> {
  try {
    const path = pathOf(name)
    mkdirSync(dirname(path), { recursive: true })
    replaceFile(path, sealed, { mode: 0o600 })
    untilQuit.delete(name)
    return ok(null)
  } catch (error) {
    return fail('save_failed', `Couldn’t save ${name}: ${(error as Error).message}`)
  }
}

export function removeSealedFile(name: string): void {
  untilQuit.delete(name)
  rmSync(pathOf(name), { force: true })
}

async function seal(text: string): Promise<Uint8Array | null> {
  const { keyStore } = shell()
  try {
    return (await keyStore.available()) ? await keyStore.seal(text) : null
  } catch {
    return null
  }
}

/** Ids from outside stand in the names: none may lead out of the folder. */
function pathOf(name: string): string {
  const folder = resolve(shell().app.path('userData'))
  const path = resolve(folder, name)
  if (!path.startsWith(folder + sep)) throw new Error(`${name} is no file of the user-data folder.`)
  return path
}
