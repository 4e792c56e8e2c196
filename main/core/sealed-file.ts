// The one reader and writer of secrets on disk: small JSON files in the user-data folder that only this user's key
// store opens. Names may hold folders, as in "stage08/prj_1.env.bin".

import { mkdirSync, rmSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { dirname, resolve, sep } from 'node:path'
import { replaceFile } from '../../common/node/replace-file'
import { OS } from './platform'
import { fail, ok, type Result } from './result'
import { shell } from './shell'

/** Nothing when there is no file, when it is damaged or sealed elsewhere, and without a key store. */
export async function readSealedFile(name: string): Promise<unknown> {
  const opened = await openSealedFile(name)
  return opened.ok ? opened.data : undefined
}

/** Fails while the file can't be opened but may be later: whoever takes that for nothing would replace it. */
export async function openSealedFile(name: string): Promise<Result<unknown>> {
  try {
    const sealed = await readFile(pathOf(name))
    const { keyStore } = shell()
    if (!(await keyStore.available()))
      return fail('key_store_unavailable', `Encrypted storage (${OS.keychain}) is locked.`)
    return ok(JSON.parse(await keyStore.open(sealed).catch(() => 'null')) ?? undefined)
  } catch (error) {
    const isGone = error instanceof SyntaxError || (error as NodeJS.ErrnoException).code === 'ENOENT'
    return isGone ? ok(undefined) : fail('read_failed', (error as Error).message)
  }
}

export async function writeSealedFile(name: string, value: unknown): Promise<Result<null>> {
  const sealed = await seal(JSON.stringify(value))
  if (!sealed) return fail('key_store_unavailable', `Encrypted storage (${OS.keychain}) is unavailable.`)
  try {
    const path = pathOf(name)
    mkdirSync(dirname(path), { recursive: true })
    replaceFile(path, sealed, 0o600)
    return ok(null)
  } catch (error) {
    return fail('save_failed', `Couldn’t save ${name}: ${(error as Error).message}`)
  }
}

export const removeSealedFile = (name: string): void => rmSync(pathOf(name), { force: true })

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
