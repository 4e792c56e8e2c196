// Keeps what was installed or built out of the commits, by the repository's .gitignore.

import { readInside, type Tree, writeInside } from '../../../git'

const FILE = '.gitignore'

/**
 * Only what tools write in every kind of project: `build/`, `bin/` and an insurer's `src/coverage/` may be the product's own
 * code.
 */
const CONTENT = `# Installed
node_modules/
.venv/
venv/

# Built
dist/
.next/
__pycache__/
/coverage/

# Settings and keys of one computer
.env
.env.*
!.env.example
.DS_Store
*.log
`

/** Writes a .gitignore where the repository has none. Answers the paths that it has written, for the next commit. */
export async function ignoreBuilt({ path }: Pick<Tree, 'path'>): Promise<string[]> {
  if ((await readInside(path, FILE)) !== null) return []
  await writeInside(path, FILE, CONTENT)
  return [FILE]
}

interface IgnoreOptions {
  /** Is told of each folder that is ignored from now on. */
  say?(text: string): void
  /** Files that were changed before the agent's work. Folders that have one of them stay as they are. */
  exceptFor?: readonly string[]
}

/**
 * Adds folders to the .gitignore that have thousands of new files. These would take minutes to commit and to push, and
 * everybody would have them for good.
 */
export async function ignoreMasses(
  tree: Pick<Tree, 'path' | 'generatedFolders'>,
  { say, exceptFor = [] }: IgnoreOptions = {},
): Promise<void> {
  const isExcepted = (folder: string) => exceptFor.some(path => path.startsWith(`${folder}/`))
  const masses = (await tree.generatedFolders()).filter(({ folder }) => !isExcepted(folder))
  if (!masses.length) return

  const oldText = (await readInside(tree.path, FILE)) ?? ''
  const lineEnd = oldText.includes('\r\n') ? '\r\n' : '\n'
  const gap = oldText && !oldText.endsWith('\n') ? lineEnd : ''
  const title = `# Installed or built${lineEnd}`
  const lines = masses.map(({ folder }) => `/${folder.replace(/[\\*?[\]]/g, '\\$&')}/${lineEnd}`)
  await writeInside(tree.path, FILE, oldText + gap + title + lines.join(''))
  for (const { folder, files } of masses) {
    say?.(
      `  · ${folder}/ has ${files.toLocaleString('en-US')} new files that were installed or built. They stay in the folder and out of every commit: ${FILE} names it now`,
    )
  }
}
