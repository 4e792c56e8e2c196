import { basename } from 'node:path/posix'
import { changedFiles } from './changed-files'
import { askGit, type CheckoutHandle, must } from './git'
import { literalPaths } from './pathspec'

/** Matches a path in a folder where tools put what they install or build; the match is the folder's path. */
export const IN_GENERATED_FOLDER =
  /^(?:.*?\/)??(?:node_modules|bower_components|\.?venv|__pycache__|target|build|dist|out|obj|coverage|Pods|DerivedData|\.(?:next|nuxt|output|svelte-kit|gradle|dart_tool|cache|parcel-cache|turbo))(?=\/)/
/** With fewer new files, such a folder may hold somebody's own work. */
const FEWEST_FILES = 1000

export interface GeneratedFolder {
  folder: string
  files: number
}

/** Folders full of files that were installed or built, none of which is committed. They are hardly meant for a commit. */
export async function generatedFolders(handle: CheckoutHandle): Promise<GeneratedFolder[]> {
  const folders = new Map<string, string[]>()
  for (const { path, untracked } of await changedFiles(handle)) {
    const folder = untracked && IN_GENERATED_FOLDER.exec(path)?.[0]
    if (!folder) continue
    const files = folders.get(folder) ?? []
    files.push(path)
    folders.set(folder, files)
  }
  const generated: GeneratedFolder[] = []
  for (const [folder, files] of folders) {
    if (files.length < FEWEST_FILES || (await must(handle, ['ls-files', ...literalPaths([folder])]))) {
      continue
    }
    if (!(await isWanted(handle, folder, files[0]!))) generated.push({ folder, files: files.length })
  }
  return generated
}

/** Whether a .gitignore asks for the folder, as with "!dist/": a built site may be published from the repository. */
async function isWanted(handle: CheckoutHandle, folder: string, file: string): Promise<boolean> {
  const args = ['check-ignore', '--verbose', '-z', '--stdin']
  const matches = await askGit(handle, args, undefined, { input: `${folder}\0${file}` })
  // Git gives four values for each path: the .gitignore, the line's number, the pattern and the path itself.
  const patterns = (matches ?? '').split('\0').filter((_, index) => index % 4 === 2)
  return patterns.some(pattern => pattern.startsWith('!') && pattern.includes(basename(folder)))
}
