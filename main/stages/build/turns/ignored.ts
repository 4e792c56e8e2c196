// Without a .gitignore, the first task's commit would take along all that was installed and built, and push it.

import { readInside, type Tree, writeInside } from '../../../git'

const FILE = '.gitignore'

/** Only what tools write, whatever the product is made with: `build/`, `bin/` and an insurer's `src/coverage/` may be its own code. */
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

/** Gives what it has written for the next commit. */
export async function ignoreBuilt({ path }: Pick<Tree, 'path'>): Promise<string[]> {
  if ((await readInside(path, FILE)) !== null) return []
  await writeInside(path, FILE, CONTENT)
  return [FILE]
}

/**
 * The same where the repository has a .gitignore that doesn't name them. Tens of thousands of files would take minutes to
 * commit and to push, and everybody would have them for good.
 */
export async function ignoreMasses(
  tree: Pick<Tree, 'path' | 'masses'>,
  say: (text: string) => void = () => {},
  /** What the user had there before isn't touched. */
  others: readonly string[] = [],
): Promise<void> {
  const isTheirs = (folder: string) => others.some(path => path.startsWith(`${folder}/`))
  const masses = (await tree.masses()).filter(({ folder }) => !isTheirs(folder))
  if (!masses.length) return
  const before = (await readInside(tree.path, FILE)) ?? ''
  const lineEnd = before.includes('\r\n') ? '\r\n' : '\n'
  const lines = masses.map(({ folder }) => `/${folder.replace(/[\\*?[\]]/g, '\\$&')}/${lineEnd}`)
  const gap = before && !before.endsWith('\n') ? lineEnd : ''
  const title = `# Installed or built${lineEnd}`
  await writeInside(tree.path, FILE, before + gap + title + lines.join(''))
  for (const { folder, files } of masses) {
    say(
      `  · ${folder}/ has ${files.toLocaleString('en-US')} new files that were installed or built. They stay in the folder and out of every commit: ${FILE} names it now`,
    )
  }
}
