// Finds the OpenCode plugins that a repository brings. No option keeps OpenCode from starting them, and they are programs that
// would run on the user's computer with the keys of the turn. So OpenCode doesn't work in such a repository at all.

import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { readInside } from '../../git'

const FOLDERS = ['.opencode/plugin', '.opencode/plugins']
const SETTINGS = ['opencode.json', 'opencode.jsonc', '.opencode/opencode.json', '.opencode/opencode.jsonc']

/** The first folder or settings file that brings a plugin: ".opencode/plugin". Null when there is none. */
export async function repositoryPlugins(checkout: string): Promise<string | null> {
  for (const folder of FOLDERS) {
    const files = await readdir(join(checkout, folder)).catch(() => [])
    if (files.some(name => /\.[jt]s$/i.test(name))) return folder
  }
  for (const file of SETTINGS) {
    if (!existsSync(join(checkout, file))) continue
    const text = await readInside(checkout, file).catch(() => null)
    // "\u0070lugin" is "plugin" as well. A file that can't be read counts, too.
    if (text === null || /plugin|\\u/i.test(text)) return file
  }
  return null
}
