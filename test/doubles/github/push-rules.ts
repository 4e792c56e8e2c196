// Which pushes GitHub refuses: to protected branches, with large files, with secrets, and with workflow files when the
// token doesn't allow them. It takes a push as a whole or not at all, and says why in these words. Of secrets only
// GitHub's own tokens are found, and only in the files as they are at the end.

import { execFile } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { promisify } from 'node:util'
import { GIT_ENV, type Repository } from './repository'

/** One of the branches that a push changes. */
interface BranchUpdate {
  /** Its new last commit; zeros when it is deleted. */
  tip: string
  ref: string
}

interface Refusal {
  /** What git shows beside the branch. */
  reason: string
  /** What it shows above, each line after "remote: ". */
  explanation?: string[]
}

interface Push extends BranchUpdate {
  repository: Repository
  /** What the token of whoever pushes allows. */
  scopes: readonly string[]
  /** How much was sent, in bytes. */
  packedSize: number
}

const HEADS = 'refs/heads/'
const DELETED = /^0+$/
const MB = 2 ** 20
/** Nothing gets smaller than by this factor when it is packed. */
const BEST_COMPRESSION = 1032

/** Each answers null when it has nothing against the push. */
const RULES: ((push: Push) => Refusal | null | Promise<Refusal | null>)[] = [
  refuseProtectedBranch,
  refuseLargeFiles,
  refuseSecrets,
  refuseWorkflowFiles,
]

/** `body` is what git has sent. Answers all that git gets to hear; null: the push may go on. */
export async function refusePush(
  repository: Repository,
  scopes: readonly string[],
  body: Buffer,
): Promise<Buffer | null> {
  const { updates, pack } = readPush(body)
  const changed = updates.filter(({ tip }) => !DELETED.test(tip))
  if (!changed.length) return null

  // The rules look at the new commits, so the repository gets them already. No branch leads there yet.
  const unpacking = promisify(execFile)('git', ['-C', repository.path, 'unpack-objects', '-q'], {
    env: GIT_ENV,
  })
  unpacking.child.stdin?.end(pack)
  await unpacking

  for (const update of changed) {
    for (const rule of RULES) {
      const refusal = await rule({ ...update, repository, scopes, packedSize: pack.length })
      if (refusal) return refusalFor(updates, refusal)
    }
  }
  return null
}

function refuseProtectedBranch({ repository, ref }: Push): Refusal | null {
  if (!repository.protectedBranches.has(ref.slice(HEADS.length))) return null
  const explanation = [
    `error: GH006: Protected branch update failed for ${ref}.`,
    '',
    '- Changes must be made through a pull request.',
  ]
  return { reason: 'protected branch hook declined', explanation }
}

async function refuseLargeFiles({ repository, tip, packedSize }: Push): Promise<Refusal | null> {
  const largestSize = repository.largestFile
  // Most pushes are too small to hold such a file, and needn't be searched.
  if (packedSize * BEST_COMPRESSION < largestSize) return null
  const files = (await repository.git('ls-tree', '-r', '--format=%(objectsize) %(path)', tip)).split('\n')
  const inMb = (bytes: number) => `${(bytes / MB).toFixed(2)} MB`
  const errors = files.flatMap(file => {
    const [, size = '', path = ''] = /^(\d+) (.*)$/.exec(file) ?? []
    const limit = `this exceeds GitHub's file size limit of ${inMb(largestSize)}`
    return Number(size) > largestSize ? `error: File ${path} is ${inMb(Number(size))}; ${limit}` : []
  })
  if (!errors.length) return null
  const explanation = [
    `error: Trace: ${randomBytes(32).toString('hex')}`,
    'error: See https://gh.io/lfs for more information.',
    ...errors,
    'error: GH001: Large files detected. You may want to try Git Large File Storage - https://git-lfs.github.com.',
  ]
  return { reason: 'pre-receive hook declined', explanation }
}

/** GitHub looks for them in public repositories alone. */
async function refuseSecrets({ repository, tip, ref }: Push): Promise<Refusal | null> {
  if (repository.private) return null
  const found = await repository.git('grep', '-nIE', 'ghp_[A-Za-z0-9]{36}', tip).catch(() => '')
  const [, path, line] = /^\w+:(.*?):(\d+):/.exec(found) ?? []
  if (!path) return null
  const explanation = [
    `error: GH013: Repository rule violations found for ${ref}.`,
    '',
    '- GITHUB PUSH PROTECTION',
    `  ${'—'.repeat(41)}`,
    '    Resolve the following violations before pushing again',
    '',
    '    - Push cannot contain secrets',
    '',
    '     (?) Learn how to resolve a blocked push',
    '     https://docs.github.com/code-security/secret-scanning',
    '',
    `      —— GitHub Personal Access Token ${'—'.repeat(22)}`,
    '       locations:',
    `         - commit: ${tip}`,
    `           path: ${path}:${line}`,
    '',
    '       (?) To push, remove secret from commit(s) or follow this URL to allow the secret.',
    `       https://github.com/${repository.fullName}/security/secret-scanning/unblock-secret/2abc`,
    '',
  ]
  return { reason: 'push declined due to repository rule violations', explanation }
}

/** Only new or changed files count: one that another branch has already, just like this, passes. */
async function refuseWorkflowFiles({ repository, tip, scopes }: Push): Promise<Refusal | null> {
  if (scopes.includes('workflow')) return null
  const filesIn = async (commit: string) =>
    (await repository.git('ls-tree', '-r', commit, '.github/workflows/')).split('\n').filter(Boolean)
  const heads = (await repository.git('for-each-ref', '--format=%(objectname)', HEADS)).split('\n')
  const existingFiles = new Set((await Promise.all(heads.filter(Boolean).map(filesIn))).flat())
  const file = (await filesIn(tip)).find(entry => !existingFiles.has(entry))?.split('\t')[1]
  const who = 'refusing to allow an OAuth App to create or update workflow'
  return file ? { reason: `${who} \`${file}\` without \`workflow\` scope` } : null
}

// ── What git sends and reads ─────────────────────────────────────────────────────────────────────────────────────

/**
 * Each line begins with its length in four hex digits. The last one has the length 0, and all that is new follows it.
 */
function readPush(body: Buffer): { updates: BranchUpdate[]; pack: Buffer } {
  const updates: BranchUpdate[] = []
  let at = 0
  while (true) {
    const size = Number.parseInt(body.toString('latin1', at, at + 4), 16)
    if (!size) return { updates, pack: body.subarray(at + 4) }
    // Old commit, new commit, branch, and behind a zero byte what this git can do.
    const [text = ''] = body.toString('utf8', at + 4, at + size).split('\0')
    const [, tip = '', ref = ''] = text.trim().split(' ')
    updates.push({ tip, ref })
    at += size
  }
}

const LAST_LINE = '0000'

function line(content: Buffer | string): Buffer {
  const size = Buffer.byteLength(content) + 4
  return Buffer.concat([Buffer.from(size.toString(16).padStart(4, '0')), Buffer.from(content)])
}

/** Which of its two outputs git is to take a line for. */
const REPORT_BAND = 1
const MESSAGE_BAND = 2

/** Refuses all branches of the push, since GitHub takes it as a whole. */
function refusalFor(updates: readonly BranchUpdate[], { reason, explanation = [] }: Refusal): Buffer {
  const report = [
    line('unpack ok\n'),
    ...updates.map(({ ref }) => line(`ng ${ref} ${reason}\n`)),
    Buffer.from(LAST_LINE),
  ]
  const onBand = (band: number, content: Buffer) => line(Buffer.concat([Buffer.from([band]), content]))
  return Buffer.concat([
    ...explanation.map(text => onBand(MESSAGE_BAND, Buffer.from(`${text}\n`))),
    onBand(REPORT_BAND, Buffer.concat(report)),
    Buffer.from(LAST_LINE),
  ])
}
