// The secrets of one installation, made at its first start and never shipped.

import { randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'

const Stored = z.object({
  /** Signs the tokens that prove who asks. */
  signing: z.string().min(40),
  /** Sent by clients with every sign-in; tells installations apart, proves nothing. */
  api: z.string().min(20),
})
export type Keys = z.infer<typeof Stored>

export function installationKeys(folder: string): Keys {
  const file = join(folder, 'keys.json')
  let text: string | null = null
  try {
    text = readFileSync(file, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
  }
  // A damaged file is not replaced: new keys would sign everybody out and hide what happened.
  if (text !== null) return Stored.parse(JSON.parse(text))

  const keys: Keys = { signing: randomBytes(32).toString('hex'), api: randomBytes(16).toString('hex') }
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  writeFileSync(`${file}.new`, JSON.stringify(keys), { mode: 0o600 })
  renameSync(`${file}.new`, file)
  return keys
}
