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
