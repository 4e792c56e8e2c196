// OpenCode starts the plugins that a repository brings, whatever it is told, and they are programs: with the keys of the
// turn, on the user's computer. Until it can be kept from that, it doesn't work in such a repository.

import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { readInside } from '../../git'

const FOLDERS = ['.opencode/plugin', '.opencode/plugins']
const SETTINGS = ['opencode.json', 'opencode.jsonc', '.opencode/opencode.json', '.opencode/opencode.jsonc']

/** Where the first of them is named; null without any. */
export async function repositoryPlugins(checkout: string): Promise<string | null> {
  for (const folder of FOLDERS) {
    const files = await readdir(join(checkout, folder)).catch(() => [])
    if (files.some(name => /\.[jt]s$/i.test(name))) return folder
  }
  for (const file of SETTINGS) {
    if (!existsSync(join(checkout, file))) continue
    const text = await readInside(checkout, file).catch(() => null)
    // The name may be written with escapes.
    if (text === null || /plugin|\\u/i.test(text)) return file
  }
  return null
}
