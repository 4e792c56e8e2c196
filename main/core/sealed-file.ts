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

/** Undefined when there is no file, when it is damaged or was sealed elsewhere, and without a key store. */
export async function readSealedFile(name: string): Promise<unknown> {
  const opened = await openSealedFile(name)
  return opened.ok ? opened.data : undefined
}

/**
 * Sign-ins that couldn't be sealed, as JSON, by the names of their files. They are never on the disk, and end with the
 * application.
 */
const signInsUntilQuit = new Map<string, string>()

/**
 * Keeps a sign-in to a service, which the user can repeat. When the file can't be written, the sign-in lasts until the
 * application quits. That counts as a failure only when there is another reason for it than a missing key store.
 */
export async function keepSignIn(name: string, value: unknown): Promise<Result<null>> {
  const saved = await writeSealedFile(name, value)
  if (saved.ok) return saved
  signInsUntilQuit.set(name, JSON.stringify(value))
  return saved.error.code === KEY_STORE_UNAVAILABLE ? ok(null) : saved
}

/**
 * Whether what is secret outlives the application. Sign-ins that couldn't be written before are written now, if that works:
 * from this answer on, nobody is told any more that they end with the application.
 */
export async function keepsSecrets(): Promise<boolean> {
  if (!(await shell().keyStore.available())) return false
  for (const [name, text] of signInsUntilQuit) {
    const sealed = await seal(text)
    // Meanwhile the user may have disconnected.
    if (sealed && signInsUntilQuit.get(name) === text) write(name, sealed)
  }
  return signInsUntilQuit.size === 0
}

/**
 * Answers undefined when there is nothing that can ever be opened. Fails while the file may be opened later: whoever took that
 * for nothing would replace it.
 */
export async function openSealedFile(name: string): Promise<Result<unknown>> {
  const signIn = signInsUntilQuit.get(name)
  if (signIn) return ok(JSON.parse(signIn))
  try {
    const sealed = await readFile(pathOf(name))
    const { keyStore } = shell()
    if (!(await keyStore.available())) {
      return fail(KEY_STORE_UNAVAILABLE, `Encrypted storage (${OS.keychain}) is locked.`)
    }
    const text = await keyStore.open(sealed).catch(() => 'null')
    return ok(JSON.parse(text) ?? undefined)
  } catch (error) {
    const isDamaged = error instanceof SyntaxError
    const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT'
    return isDamaged || isMissing ? ok(undefined) : fail('read_failed', (error as Error).message)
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
    signInsUntilQuit.delete(name)
    return ok(null)
  } catch (error) {
    return fail('save_failed', `Couldn’t save ${name}: ${(error as Error).message}`)
  }
}

export function removeSealedFile(name: string): void {
  signInsUntilQuit.delete(name)
  rmSync(pathOf(name), { force: true })
}

/** Null without a key store. */
async function seal(text: string): Promise<Uint8Array | null> {
  const { keyStore } = shell()
  try {
    return (await keyStore.available()) ? await keyStore.seal(text) : null
  } catch {
    return null
  }
}

/** Names may have ids from outside in them, so none may lead out of the folder. */
function pathOf(name: string): string {
  const folder = resolve(shell().app.path('userData'))
  const path = resolve(folder, name)
  if (!path.startsWith(folder + sep)) throw new Error(`${name} is no file of the user-data folder.`)
  return path
}
