import { basename } from 'node:path/posix'
import { changedFiles } from './changed-files'
import { ask, type CheckoutHandle, must } from './git'
import { only } from './pathspec'

/** Where tools put what they install or build. A few files there may be somebody's own, thousands are nobody's. */
export const BUILT =
  /^(?:.*?\/)??(?:node_modules|bower_components|\.?venv|__pycache__|target|build|dist|out|obj|coverage|Pods|DerivedData|\.(?:next|nuxt|output|svelte-kit|gradle|dart_tool|cache|parcel-cache|turbo))(?=\/)/
const MASS = 1000

export interface Mass {
  folder: string
  files: number
}

/** Folders full of new files that were installed or built, of which the repository has none. */
export async function masses(handle: CheckoutHandle): Promise<Mass[]> {
  const folders = new Map<string, string[]>()
  for (const { path, untracked } of await changedFiles(handle)) {
    const folder = untracked && BUILT.exec(path)?.[0]
    if (!folder) continue
    const files = folders.get(folder) ?? []
    files.push(path)
    folders.set(folder, files)
  }
  const found: Mass[] = []
  for (const [folder, files] of folders) {
    if (files.length < MASS || (await must(handle, ['ls-files', ...only([folder])]))) continue
    if (!(await isWanted(handle, folder, files[0]!))) found.push({ folder, files: files.length })
  }
  return found
}

/** Somebody has written "!dist/" into a .gitignore: a built site, say, that is published from the repository. */
async function isWanted(handle: CheckoutHandle, folder: string, file: string): Promise<boolean> {
  const args = ['check-ignore', '--verbose', '-z', '--stdin']
  const told = await ask(handle, args, undefined, { input: `${folder}\0${file}` })
  // Git tells four things of each path: its .gitignore, the line, the pattern and the path itself.
  const patterns = (told ?? '').split('\0').filter((_, at) => at % 4 === 2)
  return patterns.some(pattern => pattern.startsWith('!') && pattern.includes(basename(folder)))
}
