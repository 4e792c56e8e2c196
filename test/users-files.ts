// What people keep in a product's folder while the application works there, and never commit. Nobody else may get any of it.

import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { GIT_ENV } from './doubles/github/repository'

/** Stands in all that nobody but the user may have. */
export const PRIVATE = 'nobody else may read this'

/** The product's folder that is a repository of its own. */
const LIBRARY = 'library'

const gitIn =
  (folder: string) =>
  (...args: string[]) =>
    execFileSync('git', ['-C', folder, '-c', 'protocol.file.allow=always', ...args], {
      env: { ...GIT_ENV, HOME: folder },
      encoding: 'utf8',
      stdio: 'pipe',
      maxBuffer: 2 ** 30,
    }).trimEnd()

/** Somebody pushes a submodule to the product's main branch. `library` is a bare repository, and `url` what clones find it by. */
export function publishLibrary(product: string, library: string, url = library): void {
  const folder = mkdtempSync(join(tmpdir(), 'library-'))
  const git = gitIn(folder)
  try {
    git('clone', '--quiet', product, '.')
    git('submodule', 'add', '--quiet', library, LIBRARY)
    git('config', '--file', '.gitmodules', `submodule.${LIBRARY}.url`, url)
    git('commit', '--quiet', '--all', '--message', 'Use the library')
    git('push', '--quiet')
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

/** Whether the branch in this folder has the library. */
export const hasLibrary = (checkout: string): boolean =>
  existsSync(checkout) && gitIn(checkout)('ls-files', '--', LIBRARY) !== ''

/** Puts the user's unfinished work into the folder, which has a README and the library. */
export function keepUsersFiles(checkout: string, library: string) {
  const git = gitIn(checkout)
  const write = (file: string, content: string) => {
    mkdirSync(dirname(join(checkout, file)), { recursive: true })
    writeFileSync(join(checkout, file), content)
  }

  // Only the library's own people have its newest commit, and one file there isn't committed at all.
  git('-c', `submodule.${LIBRARY}.url=${library}`, 'submodule', 'update', '--quiet', '--init', LIBRARY)
  write(`${LIBRARY}/notes.txt`, PRIVATE)
  git('-C', LIBRARY, 'add', '--all')
  git('-C', LIBRARY, 'commit', '--quiet', '--message', PRIVATE)
  write(`${LIBRARY}/more.txt`, PRIVATE)

  write('README.md', `A shop\n\n${PRIVATE}\n`)
  write('salaries.txt', `${PRIVATE}\n`)
  write('deploy_key', `-----BEGIN OPENSSH PRIVATE KEY-----\n${PRIVATE}\n`)
  write('.vask/identity/draft.txt', `${PRIVATE}\n`)
  write('prices.txt', `${PRIVATE}, staged\n`)
  git('add', 'prices.txt')
  write('prices.txt', `${PRIVATE}, and changed since\n`)
  write('.git/info/exclude', 'ignored.txt\n')
  write('ignored.txt', `${PRIVATE}\n`)
  const files = [
    'README.md',
    'salaries.txt',
    'deploy_key',
    '.vask/identity/draft.txt',
    'prices.txt',
    'ignored.txt',
    `${LIBRARY}/more.txt`,
  ]

  /** How everything lies there. `status` has all that isn't committed. */
  const look = () => ({
    status: git('status', '--porcelain', '--untracked-files=all').split('\n').toSorted(),
    staged: git('show', ':prices.txt'),
    library: git('-C', LIBRARY, 'log', '-1', '--format=%H'),
    texts: files.map(file => readFileSync(join(checkout, file), 'utf8')),
  })
  const { library: libraryCommit } = look()

  /** The commits of all branches and stashes of a repository that have any of it, also of those that are gone. */
  const leakedIn = (repository: string): string[] =>
    [`-S${PRIVATE}`, `-G${libraryCommit}`].flatMap(search => {
      const found = gitIn(repository)(
        'log',
        '--all',
        '--reflog',
        '-m',
        '--submodule=short',
        '--format=%h %s',
        search,
      )
      return found ? found.split('\n') : []
    })
  return { look, leakedIn }
}
