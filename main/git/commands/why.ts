// What stood in the way of a git command, in one line for people.

import { type ChildRunResult, redact, tildify } from '../../core/process'
import { DAMAGE_REASON, tellsDamage } from './damage'
import { refusalIn } from './refusals'
import { someOf } from './some-of'

/** In characters. */
const LONGEST = 300
/** The lines that name the cause. "Could not read from remote" isn't one: ssh has said why before it. */
const FAILURE = /^(?:fatal(?!: Could not read from remote)|error|remote: error|! \[(?:remote )?rejected\])/i
/** Words of a line that helps when no line names the cause. */
const HINT = /denied|rejected|conflict|protected/i

/** Another git is at work, or has crashed and left its lock file. */
const LOCK_FAILURE = /Unable to create '(.+\.lock)': File exists|could not lock config file (.+): File exists/

/** The lock file that has stopped git. Null: it failed for another reason. */
export function lockIn(output: string): string | null {
  const [, lock, config] = LOCK_FAILURE.exec(output) ?? []
  return lock ?? (config ? `${config}.lock` : null)
}

/** A branch can be checked out only once, and the user may have made another work tree for it. */
const CHECKED_OUT_ELSEWHERE =
  /'(?:refs\/heads\/)?([^']+)' (?:is already )?(?:checked out|used by worktree) at '(.+)'/

/** Git keeps branches as files in folders: next to "dev" there can't be a "dev/stage-01". */
const NAME_IS_FOLDER = /'refs\/heads\/([^']+)' exists; cannot create 'refs\/heads\/([^']+)'/

/** What git itself proposes for a folder whose settings somebody else could have written. */
const TRUST_COMMAND = /^\s*(git config --global --add safe\.directory .+)$/m

/** GitHub asks for a login when it refuses the token, and when there is none. */
export const GITHUB_LOGIN_MISSING = /could not read Username for 'https:\/\/github\.com/

/** Failures that a wrong address can cause, or an old password in it. */
const ADDRESS_FAILURE =
  /Authentication failed|could not read (?:Username|Password)|Permission denied|not appear to be a git repo|repository .*(?:not found|does not exist)/i

export const isAboutAddress = (reason: string): boolean => ADDRESS_FAILURE.test(reason)

/** The cause of a failed git command, as half a sentence or a whole one that says what helps. */
export function why({ timedOut, stdout, stderr }: ChildRunResult): string {
  if (timedOut) return 'git timed out.'
  const output = redact(`${stderr}\n${stdout}`)
  const lock = lockIn(output)
  if (lock) {
    return `another git process is at work here, or one crashed and left ${lock} behind`.slice(0, LONGEST)
  }
  if (tellsDamage(output)) return DAMAGE_REASON
  if (GITHUB_LOGIN_MISSING.test(output)) {
    return 'GitHub doesn’t accept the stored token. Connect GitHub again.'
  }
  const [, branch, place] = CHECKED_OUT_ELSEWHERE.exec(output) ?? []
  if (place) {
    return `${branch} is checked out in ${tildify(place)}. Switch to another branch there, then retry.`
  }
  const [, existingBranch, newBranch] = NAME_IS_FOLDER.exec(output) ?? []
  if (newBranch) {
    return `git makes no branch ${newBranch} where one is called ${existingBranch}. Choose another pattern for branches in Settings → Repository providers, then retry.`
  }
  const [, allow] = TRUST_COMMAND.exec(output) ?? []
  if (allow) {
    return `it belongs to another user, or is on a disk that knows no owners. If you trust what is in it, run “${allow}”, then retry.`
  }
  const refusal = refusalIn(output)
  if (refusal) return refusal.slice(0, LONGEST)

  // No known cause: the line that says most.
  const lines = output.split('\n').filter(line => line.trim())
  const firstMatches = [FAILURE, HINT, /./].map(rule => lines.findIndex(line => rule.test(line.trim())))
  const lineIndex = firstMatches.find(index => index >= 0)
  if (lineIndex === undefined) return 'git failed.'
  const reason = (lines[lineIndex] ?? '').trim().replace(/^(?:fatal|error):\s*/i, '')
  return (reason.endsWith(':') ? `${reason} ${someOf(namesBelow(lines, lineIndex))}` : reason)
    .slice(0, LONGEST)
    .trimEnd()
}

/** The files that a message is about follow it, each on a line that begins with a tab. */
function namesBelow(lines: string[], messageIndex: number): string[] {
  const below = lines.slice(messageIndex + 1)
  const end = below.findIndex(line => !line.startsWith('\t'))
  return below.slice(0, end < 0 ? undefined : end).map(line => line.trim())
}
