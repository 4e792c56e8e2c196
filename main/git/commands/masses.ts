import { changedFiles } from './changed-files'
import { type CheckoutHandle, must } from './git'
import { only } from './pathspec'

/** Where tools put what they install or build. A few files there may be somebody's own, thousands are nobody's. */
const FOLDERS =
  /^(?:.*?\/)??(?:node_modules|bower_components|\.?venv|__pycache__|target|build|dist|out|obj|coverage|Pods|DerivedData|\.(?:next|nuxt|output|svelte-kit|gradle|dart_tool|cache|parcel-cache|turbo))(?=\/)/
const MASS = 1000

export interface Mass {
  folder: string
  files: number
}

/** Folders full of new files that were installed or built, of which the repository has none. */
export async function masses(handle: CheckoutHandle): Promise<Mass[]> {
  const counts = new Map<string, number>()
  for (const { path, untracked } of await changedFiles(handle)) {
    const folder = untracked && FOLDERS.exec(path)?.[0]
    if (folder) counts.set(folder, (counts.get(folder) ?? 0) + 1)
  }
  const found: Mass[] = []
  for (const [folder, files] of counts)
    if (files >= MASS && !(await must(handle, ['ls-files', ...only([folder])]))) found.push({ folder, files })
  return found
}
