// The files of a commit, as git has them. Each is read only when its turn comes: together they may be larger than the memory.

import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { OS } from '../../core/platform'
import { type Checkout, lockedGit, plumbing } from '../../git'
import { StepError } from '../steps/errors'

const MOST_BYTES = 500 * 2 ** 20
const READ_MS = 60_000

export interface SourceFile {
  /** The path in the repository. */
  path: string
  /** The id that git has for the content: equal files have the same. */
  id: string
  size: number
  read(): Promise<{ data: Buffer; sha1: string }>
}

interface Source {
  files: SourceFile[]
  /** The paths of links and submodules, which Vercel can't take. */
  skipped: string[]
  /** The first line of the commit's message. */
  subject: string | null
  /** The web address of the repository. */
  remoteUrl: string | null
}

/** The small text that git has in place of a file that is kept with git-lfs. It names the id of the content. */
const LARGE_FILE_POINTER =
  /^version https:\/\/git-lfs\.github\.com\/spec\/v1\n(?:.*\n)*?oid sha256:([0-9a-f]{64})\n/
const LONGEST_POINTER = 1024

export async function sourceOf(checkout: Checkout, sha: string, mostBytes = MOST_BYTES): Promise<Source> {
  const { bin, env, commonDir, tree, subject, origin } = await lockedGit(checkout, async handle => {
    await plumbing.bringLargeFiles(handle, sha)
    const ask = (...args: string[]) => plumbing.must(handle, args)
    return {
      bin: handle.bin,
      env: handle.env,
      commonDir: handle.commonDir,
      tree: await ask('ls-tree', '-r', '-z', '-l', '--full-tree', sha),
      subject: await ask('log', '-1', '--format=%s', sha, '--'),
      origin: (await plumbing.git(handle, ['remote', 'get-url', 'origin'])).stdout,
    }
  })

  const readBlob = async (path: string, id: string) => {
    const args = ['-C', checkout.path, 'cat-file', 'blob', id]
    const options = {
      env,
      encoding: 'buffer',
      maxBuffer: mostBytes,
      timeout: READ_MS,
      windowsHide: true,
    } as const
    // `toolId: null`, here and below: the repository is to blame, and not Vercel.
    const { stdout } = await promisify(execFile)(bin, args, options).catch(() => {
      throw new StepError(`Couldn’t read ${path} from git.`, [], { toolId: null })
    })
    const pointer = stdout.length < LONGEST_POINTER ? LARGE_FILE_POINTER.exec(stdout.toString()) : null
    const largeFileId = pointer?.[1]
    const data = largeFileId ? await readLargeFile(commonDir, path, largeFileId) : stdout
    return { data, sha1: createHash('sha1').update(data).digest('hex') }
  }

  const files: SourceFile[] = []
  const skipped: string[] = []
  // "100644 blob 1a2b3c…   1234<tab>src/index.ts"
  for (const entry of tree.split('\0').filter(Boolean)) {
    const tab = entry.indexOf('\t')
    const path = entry.slice(tab + 1)
    const [mode, type, id = '', size] = entry.slice(0, tab).split(/\s+/)
    if (type !== 'blob' || mode === '120000') skipped.push(path)
    else files.push({ path, id, size: Number(size), read: () => readBlob(path, id) })
  }

  const bytes = files.reduce((sum, { size }) => sum + size, 0)
  if (bytes > mostBytes) {
    throw new StepError(
      `The commit has ${Math.round(bytes / 2 ** 20)} MB of files: too much to upload to Vercel.`,
      ['Large binaries are committed (keep them out of git, or in Git LFS).'],
      { toolId: null },
    )
  }
  return { files, skipped, subject: subject.trim() || null, remoteUrl: webAddress(origin.trim()) }
}

/** Reads a file that is kept with git-lfs from where that has put it. */
async function readLargeFile(commonDir: string, path: string, id: string): Promise<Buffer> {
  const storedPath = join(commonDir, 'lfs', 'objects', id.slice(0, 2), id.slice(2, 4), id)
  return readFile(storedPath).catch(() => {
    throw new StepError(
      `${path} is kept with Git LFS, and its content isn’t on ${OS.thisDevice}.`,
      ['Install git-lfs, run “git lfs install” and “git lfs pull” in the checkout, then retry.'],
      { toolId: null },
    )
  })
}

/** The address without the login that some people have in it. Null: it is no web address. */
function webAddress(origin: string): string | null {
  if (!/^https?:\/\//i.test(origin) || !URL.canParse(origin)) return null
  const url = new URL(origin)
  url.username = ''
  url.password = ''
  return url.href
}
