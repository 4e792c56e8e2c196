// What GitHub doesn't let into a repository. It takes a push as a whole or not at all, and says why in these words.

import { execFile } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { promisify } from 'node:util'
import { GIT_ENV, type Repository } from './repository'

interface Command {
  /** The branch's new last commit. */
  tip: string
  ref: string
}

interface Refusal {
  reason: string
  told?: string[]
}

type Pushed = Command & { repository: Repository; scopes: readonly string[]; packed: number }

const HEADS = 'refs/heads/'
const GONE = /^0+$/
const MB = 2 ** 20
/** Nothing is packed tighter than this. */
const TIGHTEST = 1032

const RULES: ((pushed: Pushed) => Refusal | null | Promise<Refusal | null>)[] = [
  protectedBranch,
  largeFile,
  secret,
  workflowFile,
]

/** The whole answer to git; null: the push may go on. */
export async function refusePush(
  repository: Repository,
  scopes: readonly string[],
  body: Buffer,
): Promise<Buffer | null> {
  const { commands, pack } = read(body)
  const kept = commands.filter(({ tip }) => !GONE.test(tip))
  if (!kept.length) return null
  const unpacking = promisify(execFile)('git', ['-C', repository.path, 'unpack-objects', '-q'], {
    env: GIT_ENV,
  })
  unpacking.child.stdin?.end(pack)
  await unpacking
  for (const command of kept) {
    for (const rule of RULES) {
      const refusal = await rule({ ...command, repository, scopes, packed: pack.length })
      if (refusal) return answer(commands, refusal)
    }
  }
  return null
}

function protectedBranch({ repository, ref }: Pushed): Refusal | null {
  if (!repository.protectedBranches.has(ref.slice(HEADS.length))) return null
  const told = [
    `error: GH006: Protected branch update failed for ${ref}.`,
    '',
    '- Changes must be made through a pull request.',
  ]
  return { reason: 'protected branch hook declined', told }
}

async function largeFile({ repository, tip, packed }: Pushed): Promise<Refusal | null> {
  const most = repository.largestFile
  if (packed * TIGHTEST < most) return null
  const files = (await repository.git('ls-tree', '-r', '--format=%(objectsize) %(path)', tip)).split('\n')
  const inMb = (bytes: number) => `${(bytes / MB).toFixed(2)} MB`
  const large = files.flatMap(file => {
    const [, size = '', path = ''] = /^(\d+) (.*)$/.exec(file) ?? []
    const limit = `this exceeds GitHub's file size limit of ${inMb(most)}`
    return Number(size) > most ? `error: File ${path} is ${inMb(Number(size))}; ${limit}` : []
  })
  if (!large.length) return null
  const told = [
    `error: Trace: ${randomBytes(32).toString('hex')}`,
    'error: See https://gh.io/lfs for more information.',
    ...large,
    'error: GH001: Large files detected. You may want to try Git Large File Storage - https://git-lfs.github.com.',
  ]
  return { reason: 'pre-receive hook declined', told }
}

/** GitHub looks for them in public repositories. */
async function secret({ repository, tip, ref }: Pushed): Promise<Refusal | null> {
  if (repository.private) return null
  const found = await repository.git('grep', '-nIE', 'ghp_[A-Za-z0-9]{36}', tip).catch(() => '')
  const [, path, line] = /^\w+:(.*?):(\d+):/.exec(found) ?? []
  if (!path) return null
  const told = [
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
  return { reason: 'push declined due to repository rule violations', told }
}

/** One that another branch has already, just like this, passes. */
async function workflowFile({ repository, tip, scopes }: Pushed): Promise<Refusal | null> {
  if (scopes.includes('workflow')) return null
  const filesIn = async (commit: string) =>
    (await repository.git('ls-tree', '-r', commit, '.github/workflows/')).split('\n').filter(Boolean)
  const heads = (await repository.git('for-each-ref', '--format=%(objectname)', HEADS)).split('\n')
  const known = new Set((await Promise.all(heads.filter(Boolean).map(filesIn))).flat())
  const file = (await filesIn(tip)).find(entry => !known.has(entry))?.split('\t')[1]
  const who = 'refusing to allow an OAuth App to create or update workflow'
  return file ? { reason: `${who} \`${file}\` without \`workflow\` scope` } : null
}

// ── What git sends and reads ─────────────────────────────────────────────────────────────────────────────────────

function read(body: Buffer): { commands: Command[]; pack: Buffer } {
  const commands: Command[] = []
  for (let at = 0; ; ) {
    const size = Number.parseInt(body.toString('latin1', at, at + 4), 16)
    if (!size) return { commands, pack: body.subarray(at + 4) }
    const [text = ''] = body.toString('utf8', at + 4, at + size).split('\0')
    const [, tip = '', ref = ''] = text.trim().split(' ')
    commands.push({ tip, ref })
    at += size
  }
}

const END = '0000'

function line(content: Buffer | string): Buffer {
  const size = Buffer.byteLength(content) + 4
  return Buffer.concat([Buffer.from(size.toString(16).padStart(4, '0')), Buffer.from(content)])
}

function answer(commands: readonly Command[], { reason, told = [] }: Refusal): Buffer {
  const report = [
    line('unpack ok\n'),
    ...commands.map(({ ref }) => line(`ng ${ref} ${reason}\n`)),
    Buffer.from(END),
  ]
  const onBand = (band: number, content: Buffer) => line(Buffer.concat([Buffer.from([band]), content]))
  return Buffer.concat([
    ...told.map(text => onBand(2, Buffer.from(`${text}\n`))),
    onBand(1, Buffer.concat(report)),
    Buffer.from(END),
  ])
}
