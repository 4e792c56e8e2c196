// The files of a commit, as git has them. Each is read when its turn comes: together they may be larger than the memory.

import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { promisify } from 'node:util'
import { type Checkout, lockedGit, plumbing } from '../../git'
import { StepError } from '../steps/errors'

const MEBIBYTE = 2 ** 20
const MOST_BYTES = 500 * MEBIBYTE
const READ_MS = 60_000

export interface SourceFile {
  /** In the repository. */
  path: string
  /** Git's name of the content. */
  id: string
  size: number
  read(): Promise<{ data: Buffer; sha1: string }>
}

export interface Source {
  files: SourceFile[]
  /** Links and submodules. */
  skipped: string[]
  subject: string | null
  /** The web address of the repository. */
  remoteUrl: string | null
}

export async function sourceOf(checkout: Checkout, sha: string, mostBytes = MOST_BYTES): Promise<Source> {
  const { bin, env, tree, subject, origin } = await lockedGit(checkout, async handle => {
    const ask = (...args: string[]) => plumbing.must(handle, args)
    return {
      ...{ bin: handle.bin, env: handle.env },
      tree: await ask('ls-tree', '-r', '-z', '-l', '--full-tree', sha),
      subject: await ask('log', '-1', '--format=%s', sha, '--'),
      origin: (await plumbing.git(handle, ['remote', 'get-url', 'origin'])).stdout,
    }
  })
  const read = async (path: string, id: string) => {
    const args = ['-C', checkout.path, 'cat-file', 'blob', id]
    const options = {
      env,
      encoding: 'buffer',
      maxBuffer: mostBytes,
      timeout: READ_MS,
      windowsHide: true,
    } as const
    const { stdout: data } = await promisify(execFile)(bin, args, options).catch(() => {
      throw new StepError(`Couldn’t read ${path} from git.`, [], { toolId: null })
    })
    return { data, sha1: createHash('sha1').update(data).digest('hex') }
  }
  const files: SourceFile[] = []
  const skipped: string[] = []
  for (const entry of tree.split('\0').filter(Boolean)) {
    const tab = entry.indexOf('\t')
    const path = entry.slice(tab + 1)
    const [mode, type, id = '', size] = entry.slice(0, tab).split(/\s+/)
    if (type !== 'blob' || mode === '120000') skipped.push(path)
    else files.push({ path, id, size: Number(size), read: () => read(path, id) })
  }
  const bytes = files.reduce((sum, { size }) => sum + size, 0)
  if (bytes > mostBytes) {
    throw new StepError(
      `The commit has ${(bytes / MEBIBYTE).toFixed(0)} MB of files: too much to upload to Vercel.`,
      ['Large binaries are committed (keep them out of git, or in Git LFS).'],
      { toolId: null },
    )
  }
  return { files, skipped, subject: subject.trim() || null, remoteUrl: webAddress(origin.trim()) }
}

/** Without the login that some people keep in it. */
function webAddress(origin: string): string | null {
  if (!/^https?:\/\//i.test(origin) || !URL.canParse(origin)) return null
  const url = new URL(origin)
  url.username = ''
  url.password = ''
  return url.href
}
