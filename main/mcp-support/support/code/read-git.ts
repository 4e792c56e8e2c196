// Runs git for support. It may only read the repository: it must not change anything, start other programs or use the network. The
// repository's settings could ask for all of that, and anybody may have written them, so they are overruled here.

import { execFile } from 'node:child_process'
import { homedir } from 'node:os'
import { type Env, OS } from '../../../core/platform'
import { firstLine, getShellEnv, pathValue, trackChild, which } from '../../../core/process'
import { SupportToolError } from '../tool'
import { bad, checkAborted } from '../tools/arguments'
import { cut } from '../tools/results'
import { ownRepository } from './own-repository'

const GIT_TIMEOUT_MS = 15_000
const GIT_MAX_BUFFER = 8 * 1024 * 1024
const PROBE_MAX_BUFFER = 256 * 1024

export interface GitResult {
  /** The exit code. It is also 0 when git was stopped because its output was too long. */
  code: number
  stdout: string
  stderr: string
  truncated: boolean
}

/** Runs a git command in the checkout. */
export type ReadGit = (...args: string[]) => Promise<GitResult>

const SAFE_CONFIG = [
  'core.fsmonitor=false',
  'core.hooksPath=/dev/null',
  'core.quotepath=off',
  'core.pager=cat',
  'core.untrackedCache=false',
  'diff.autoRefreshIndex=false',
  'log.showSignature=false',
  'diff.noprefix=false',
  'color.ui=false',
  'gc.auto=0',
  'maintenance.auto=false',
  'status.submoduleSummary=false',
  'protocol.allow=never',
  // Without these, git would read files anywhere on the computer.
  'core.attributesFile=/dev/null',
  'diff.orderFile=/dev/null',
  'log.mailmap=false',
  // Otherwise the log of a file would also show commits in which it had another name, which may be one that is never shared.
  'log.follow=false',
].flatMap(setting => ['-c', setting])

/** The whole environment that git gets. Other variables could steer it. */
async function gitEnv(): Promise<Env> {
  const shellEnv = await getShellEnv()
  const valueInEnv = (name: string) => shellEnv[name] ?? process.env[name]
  const windows = ['SystemRoot', 'USERPROFILE', 'HOMEDRIVE', 'HOMEPATH', 'TEMP', 'TMP', 'ComSpec']
  const windowsVariables =
    OS.family === 'windows' ? windows.filter(valueInEnv).map(name => [name, valueInEnv(name)]) : []
  return {
    PATH: pathValue(shellEnv, OS.family) ?? pathValue(process.env, OS.family) ?? '',
    HOME: valueInEnv('HOME') ?? homedir(),
    LANG: 'en_US.UTF-8',
    LC_ALL: 'en_US.UTF-8',
    GIT_OPTIONAL_LOCKS: '0',
    GIT_TERMINAL_PROMPT: '0',
    GIT_PAGER: 'cat',
    PAGER: 'cat',
    GIT_NO_REPLACE_OBJECTS: '1',
    // In a partial clone, git would download what is missing. `protocol.allow` can't prevent it, since the repository's settings can
    // allow single protocols.
    GIT_ALLOW_PROTOCOL: 'none',
    GIT_NO_LAZY_FETCH: '1',
    ...Object.fromEntries(windowsVariables),
  }
}

let gitProgram: string | null = null

/** The path of the git program. It is looked for until it is found. */
async function bin(env: Env): Promise<string> {
  gitProgram ??= await which('git', env)
  if (!gitProgram) throw notInstalled()
  return gitProgram
}

const notInstalled = () => new SupportToolError('not_found', 'git isn’t installed on this computer.')

/** Prepares git for the commands of one call of a tool, which can only read ("ro"). */
export async function gitRo(root: string, signal: AbortSignal): Promise<ReadGit> {
  const gitDir = await ownRepository(root)
  const env = await gitEnv()
  const program = await bin(env)
  // Both folders are named, because git would look for others, and the repository's settings could name another one.
  const base = ['-C', root, `--git-dir=${gitDir}`, `--work-tree=${root}`, '--no-optional-locks', '--no-pager']
  const run = (args: string[], maxBuffer = GIT_MAX_BUFFER) =>
    exec(program, [...base, ...SAFE_CONFIG, ...args], env, signal, maxBuffer)
  const repositoryConfig = [...(await neutralFilters(run)), ...(await userExcludes(run))]
  return (...args) => run([...repositoryConfig, ...args])
}

type Run = (args: string[], maxBuffer?: number) => Promise<GitResult>

const FILTER_KEY = /^filter\.(.*)\.(?:clean|smudge|process|required)$/is

/** Options that switch off the repository's filters. These are programs that git would run on the files that it reads. */
async function neutralFilters(run: Run): Promise<string[]> {
  const pattern = '^filter\\..*\\.(clean|smudge|process|required)$'
  const result = await run(['config', '--null', '--get-regexp', pattern], PROBE_MAX_BUFFER)
  // With 1, git says that the settings have nothing of the kind.
  if (result.code === 1) return []
  if (result.code !== 0) throw gitFailure('config', result)

  const keys = result.stdout.split('\0').map(entry => entry.split('\n', 1)[0] ?? '')
  const drivers = new Set(keys.flatMap(key => FILTER_KEY.exec(key)?.[1] ?? []))
  // A name with "=" can't be written in an option, nor one that isn't UTF-8: it was read with \uFFFD in its place. Its filter would stay on.
  if (result.truncated || [...drivers].some(name => /[=\uFFFD]/.test(name))) {
    throw new SupportToolError(
      'internal_error',
      'The repository’s settings have filters that can’t be switched off: git isn’t run there.',
    )
  }

  return [...drivers].flatMap(name => [
    '-c',
    `filter.${name}.clean=`,
    '-c',
    `filter.${name}.smudge=`,
    '-c',
    `filter.${name}.process=`,
    '-c',
    `filter.${name}.required=false`,
  ])
}

/** Has git ignore the files on the user's own list. The repository's settings could name any other file for it, which git would read. */
async function userExcludes(run: Run): Promise<string[]> {
  const { code, stdout } = await run(['config', '--global', '--includes', '--get', 'core.excludesFile'])
  return ['-c', `core.excludesFile=${code === 0 ? stdout.trimEnd() : '~/.config/git/ignore'}`]
}

export async function exec(
  file: string,
  args: string[],
  env: Env,
  signal: AbortSignal,
  maxBuffer: number,
): Promise<GitResult> {
  checkAborted(signal)
  return new Promise((resolve, reject) => {
    const options = { env, signal, maxBuffer, timeout: GIT_TIMEOUT_MS, killSignal: 'SIGKILL' } as const
    const child = execFile(file, args, { ...options, windowsHide: true }, (error, stdout, stderr) => {
      const code = error?.code as string | number | null | undefined
      const truncated = code === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER'
      if (!error || truncated) return resolve({ code: 0, stdout, stderr, truncated })
      if (signal.aborted) return reject(new SupportToolError('cancelled', 'The call was cancelled.'))
      if (error.killed) return reject(new SupportToolError('timeout', 'git took longer than 15 s.'))
      if (code === 'ENOENT') return reject(notInstalled())
      if (typeof code === 'number') return resolve({ code, stdout, stderr, truncated })
      reject(new SupportToolError('internal_error', `git couldn’t run: ${cut(error.message, 200)}`))
    })
    trackChild(child, file)
    child.stdin?.end()
  })
}

export function whyFailed({ code, stderr }: GitResult): string {
  const line = firstLine(stderr).trim() || `git exited with ${code}`
  return cut(line.replace(/^(?:fatal|error):\s*/i, ''), 300)
}

export const gitFailure = (command: string, result: GitResult): SupportToolError =>
  new SupportToolError('internal_error', `git ${command} failed: ${whyFailed(result)}`)

const REF = /^(?!-)(?!.*\.\.)[A-Za-z0-9_@./{}~^+-]{1,200}$/

export function checkRef(ref: string): void {
  if (!REF.test(ref)) throw bad('ref must be a branch, tag or commit (no options, ranges or paths).')
}

/** The commit that a ref names. */
export async function verifyRef(git: ReadGit, ref: string): Promise<string> {
  checkRef(ref)
  const sha = await commitOf(git, ref)
  if (!sha) throw new SupportToolError('not_found', `No commit named ${ref} in this checkout.`)
  return sha
}

/** The id of the commit that a ref names. Null when there is none. */
export async function commitOf(git: ReadGit, ref: string): Promise<string | null> {
  const args = ['--verify', '--quiet', '--end-of-options', `${ref}^{commit}`]
  const { code, stdout } = await git('rev-parse', ...args)
  const sha = stdout.trim()
  return code === 0 && /^[0-9a-f]{40,64}$/.test(sha) ? sha : null
}

/** Divides output in which each entry ends with a NUL. A last entry without one was cut off, so it is left out. */
export const entriesOf = (output: string): string[] => output.split('\0').slice(0, -1)
