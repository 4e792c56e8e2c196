// Makes one attempt to fix what the last validation has found. An agent changes the code, the change goes to the base branch
// and is deployed to the test environment, and the validation runs again.

import { AGENT_PRODUCT } from '../../../agents'
import { messageOf } from '../../../core/result'
import { type Checkout, landCommitOnBase, lockedGit, plumbing, type Tree } from '../../../git'
import { commitMended, type FixResult, fixSubject, mendWithAgent, parseOutcome, replyText } from '../../build'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import { tellMended } from '../../common/mended'
import { isBusy, targetOf } from '../../common/record'
import { askAgent, bringCheckout, inCheckout } from '../../common/turn'
import { isIdle, isStopped } from '../../common/work'
import { writtenSince } from '../../common/written-since'
import type { Stage09Memory } from '../memory'
import { readTarget } from '../record/target'
import type { ValidationFixNote } from '../records'
import { drive as validate } from '../run/drive'
import { store } from '../store'
import type { Results } from '../verdict/waivers'
import { deployFix } from './deploy'
import { FIX_PROTOCOL, fixPrompt } from './prompt'
import { autoFixes, guidanceOf } from './state'

/** The screen gets several notes in a row at once, after so many milliseconds. */
const SHOWN_MS = 100

export function noteFix(record: Stage09Memory, note: Omit<ValidationFixNote, 'at'>): void {
  autoFixes.note(record.project.id, note)
  store.emit(record, SHOWN_MS)
}

const MOST_FILES = 8
const LONGEST = { question: 2000, lastWords: 600 }

/** What follows on the commit. Tests replace these two. */
export const nextSteps = {
  deploy: deployFix,
  validate: (record: Stage09Memory, replan: boolean): unknown =>
    validate(record, { begunBy: 'autopilot', replan }),
}

/** `open` are the failures to fix. Answers whether the validation has run again. If not, a note tells why. */
export async function tryToFix(record: Stage09Memory, drive: Drive, open: Results): Promise<boolean> {
  try {
    await bringCheckout(store, record, drive)
  } catch (error) {
    drive.signal.throwIfAborted()
    noteFailure(record, 'Couldn’t open the checkout', messageOf(error))
    return false
  }
  drive.say(`${AGENT_PRODUCT[record.agent]} is fixing the app…`)
  const change = await inCheckout(store, record, drive, tree => changeCode(record, drive, tree, open))
  if (!change) return false
  if ('wrong' in change) {
    const title = 'A scenario expects what nobody asked for'
    noteFix(record, { source: 'agent', title, detail: change.wrong, outcome: 'applied' })
    await validateAgain(record, drive, { replan: true })
    return true
  }

  const landed = await landOnBase(record, drive, change.sha)
  if (!landed) return false

  drive.say('Deploying the fix to the test environment…')
  const checkout = record.checkout as Checkout
  const problem = await nextSteps.deploy({ projectId: record.project.id, checkout, sha: landed }, drive)
  drive.signal.throwIfAborted()
  if (problem) {
    noteFix(record, { source: 'plovin', ...problem })
    return false
  }
  await readTarget(record)
  const title = `${AGENT_PRODUCT[record.agent]} committed ${landed.slice(0, 7)}`
  const detail = 'Deployed to test; re-running the validation.'
  noteFix(record, { source: 'agent', title, detail, outcome: 'applied' })
  await validateAgain(record, drive, { replan: false })
  return true
}

const CHECK_MS = 1000

/** Runs the validation, and waits for its end. */
async function validateAgain(
  record: Stage09Memory,
  { say, signal }: Drive,
  { replan }: { replan: boolean },
): Promise<void> {
  say('Re-running the validation…')
  // The user may have started it already.
  if (!isBusy(record)) nextSteps.validate(record, replan)
  while (!(await isIdle(record, CHECK_MS))) signal.throwIfAborted()
  signal.throwIfAborted()
}

// ── The code ─────────────────────────────────────────────────────────────────────────────────────────────────────

/** What the agent has done: a commit on the stage's branch, or the finding that a scenario is wrong and not the code. */
type Change = { sha: string } | { wrong: string }

/** Has the agent change the code, and commits that. Null: there is nothing to deploy, and a note tells why. */
async function changeCode(
  record: Stage09Memory,
  drive: Drive,
  tree: Tree,
  open: Results,
): Promise<Change | null> {
  try {
    // The version that has failed was built from the base branch.
    await tree.catchUp()
    await tree.followBase()
    const head = await tree.head()
    const since = Date.now()
    const result = await takeTurn(record, drive, tree, open)
    // Agents are told not to commit. If one has done so, all changes become a single commit all the same, which is what gets
    // copied to the base branch.
    if (head) await tree.uncommit(head)
    if (isStopped(drive)) return null

    if (hasNothingToChange(result)) {
      const [shared] = writtenSince(tree, (await tree.uncommitted()).shared, since)
      if (shared) return noteSharedFile(record, shared)
      const earlier = await fixNotLive(record, drive)
      if (earlier) return { sha: earlier }
    }
    const wrong = wrongScenario(result, open)
    if (wrong) return { wrong }
    if (!noteUnlessMended(record, result)) return null

    await drive.check()
    drive.say('Committing the fix…')
    const sha = await commitMended(
      drive,
      tree,
      targetOf(record),
      commitWording(record, result, open),
      result.changed,
    )
    if (!sha) {
      noteFailure(record, 'Couldn’t commit the fix', 'See the branch note.')
      return null
    }
    record.commit = { sha, branch: tree.branch }
    return { sha }
  } finally {
    await setAside(record, drive, tree).catch(() => {})
  }
}

/** Stands in the message of each fix's commit, by which `fixNotLive` finds them. */
const FIX_MARK = 'Fixes the failed automated validation.'

/** Whether the agent has changed nothing, and needs nothing from the user: perhaps an earlier fix was never deployed. */
function hasNothingToChange({ outcome, changed, text }: FixResult): boolean {
  const { question, blocked } = parseOutcome(text, LONGEST.question)
  return outcome === 'blocked' && !changed.length && !question && !blocked
}

/**
 * "scenario S-02: a price in dollars", when the agent says that a scenario expects something wrong, and has nothing else to
 * fix. That doesn't count for scenarios of earlier releases: only the user can give up what has worked. Null: no scenario is
 * wrong.
 */
function wrongScenario({ changed, text }: FixResult, { scenarios }: Results): string | null {
  const { blocked } = parseOutcome(text, LONGEST.question)
  const key = /^scenario (S-\d+)\b/i.exec(blocked ?? '')?.[1]?.toUpperCase()
  return !changed.length && scenarios.some(scenario => scenario.key === key && !scenario.since)
    ? blocked
    : null
}

/**
 * The agent has changed a file in which the user has changes, too. Committing it would commit those as well, so the user is
 * asked.
 */
function noteSharedFile(record: Stage09Memory, file: string): null {
  const title = `${AGENT_PRODUCT[record.agent]} changed what you are changing too`
  const detail = `${file} has changes of yours. Commit them or put them aside, then fix it again.`
  noteFix(record, { source: 'plovin', title, detail, outcome: 'asked' })
  return null
}

/** The newest commit of a fix that isn't on the test environment, because its deployment failed or the application ended before. */
const fixNotLive = (record: Stage09Memory, { env }: Drive): Promise<string | null> =>
  lockedGit(
    record.checkout as Checkout,
    async handle => {
      const liveCommit = record.target.version && (await plumbing.sha(handle, record.target.version))
      const fixesIn = async (...range: string[]) => {
        const filter = ['--no-merges', '--fixed-strings', `--grep=${FIX_MARK}`]
        const log = await plumbing.must(handle, ['log', '--format=%H %at %s', ...filter, ...range, '--'])
        return log.split('\n').filter(Boolean)
      }
      // On the base branch, a fix is another commit with the same time and subject. So the fixes are compared by those, without
      // the id.
      const withoutId = (line: string) => line.slice(line.indexOf(' '))
      const liveFixes = new Set(liveCommit ? (await fixesIn(liveCommit)).map(withoutId) : [])
      const waiting = (await fixesIn('HEAD')).find(line => !liveFixes.has(withoutId(line)))
      return waiting?.split(' ', 1)[0] ?? null
    },
    { env, by: targetOf(record), inFolder: true },
  )

/**
 * Puts what the agent has changed and nobody has committed into a git stash. Otherwise the next commit here would take it
 * along.
 */
async function setAside(record: Stage09Memory, { run }: Drive, tree: Tree): Promise<void> {
  const { own } = await tree.uncommitted()
  const stash = await tree.stash('validation fix (not committed)', own)
  if (stash) store.log(record, run, [line.tool(`What the agent left changed is in git stash: ${stash}`)])
}

async function takeTurn(record: Stage09Memory, drive: Drive, tree: Tree, open: Results): Promise<FixResult> {
  const { project, target, summary, product, featuresDoc } = record
  const prompt = fixPrompt({
    projectName: project.name,
    target: target.url,
    summary,
    open,
    // "PRODUCT.md v3" without its version.
    featuresDoc: product?.replace(/ v\d+$/, '') ?? featuresDoc,
    guidance: guidanceOf(project.id),
  })

  const result = await mendWithAgent(drive, tree, { prompt, protocol: FIX_PROTOCOL }, (askOf, conversation) =>
    askAgent(
      record,
      drive,
      tree,
      async agent => {
        record.agent = agent.engine
        return {
          ...(await askOf(agent)),
          activity({ engine }) {
            record.agent = engine
            return `${AGENT_PRODUCT[engine]} is fixing the app…`
          },
          onBlock(block) {
            if (block.kind === 'tool') drive.say(`${AGENT_PRODUCT[record.agent]} · ${block.summary}`)
          },
        }
      },
      conversation,
    ),
  )

  record.model = result.model ?? record.model
  record.costUsd += result.costUsd
  return result
}

/** Whether the agent has a fix to commit. If not, a note tells the user what it needs, or what went wrong. */
function noteUnlessMended(record: Stage09Memory, result: FixResult): boolean {
  const { outcome, text } = result
  const product = AGENT_PRODUCT[record.agent]
  const { question, blocked } = parseOutcome(text, LONGEST.question)
  const request = question ?? blocked
  const reply = replyText(text)

  if (request) {
    const message = reply ? { message: reply } : {}
    noteFix(record, {
      source: 'agent',
      title: `${product} needs you`,
      detail: request,
      outcome: 'asked',
      ...message,
    })
    return false
  }

  if (outcome === 'commit') return true
  // An agent that ended well, but has changed nothing, is told of below.
  if (outcome === 'failed' || (outcome === 'blocked' && !result.isIdle)) {
    const title = `${product} didn’t finish the fix`
    noteFix(record, { source: 'agent', title, detail: result.reason, outcome: 'failed' })
    return false
  }

  const detail = lastWords(reply) || 'Nothing to deploy. Stopped so it doesn’t loop.'
  noteFix(record, {
    source: 'agent',
    title: `${product} finished without changing any file`,
    detail,
    outcome: 'asked',
  })
  return false
}

/** The end of a long reply, as "…and so the test passes." */
function lastWords(reply: string): string {
  if (reply.length <= LONGEST.lastWords) return reply
  const end = reply.slice(1 - LONGEST.lastWords)
  return `…${end.slice(end.indexOf(' ') + 1)}`
}

function commitWording({ stage }: Stage09Memory, result: FixResult, { scenarios }: Results) {
  const title = scenarios[0]?.name ?? 'validation failures'
  const subject = result.outcome === 'commit' ? result.subject : null
  const files = result.changed.slice(0, MOST_FILES).join(', ')
  return {
    subject: fixSubject(subject, { title }, stage.number),
    body: `${FIX_MARK}\n${files}`,
  }
}

/** Brings the fix to the base branch. Answers its commit there, or null when that has failed. */
async function landOnBase(
  record: Stage09Memory,
  { env, run, say }: Drive,
  sha: string,
): Promise<string | null> {
  say('Landing the fix on the project branch…')
  record.gitError = null
  try {
    const onWaiting = (detail: string) =>
      noteFix(record, { source: 'plovin', title: 'The fix is in a pull request', detail, outcome: 'applied' })
    const landed = await landCommitOnBase(targetOf(record), sha, { env, run, onWaiting })
    tellMended(store, record)
    return landed
  } catch (error) {
    record.gitError = messageOf(error)
    noteFailure(record, 'Couldn’t put the fix on the project branch', record.gitError)
    return null
  }
}

const noteFailure = (record: Stage09Memory, title: string, detail: string): void =>
  noteFix(record, { source: 'plovin', title, detail, outcome: 'failed' })
