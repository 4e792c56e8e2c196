// One attempt to fix what the last validation has found: an agent changes the code, the change goes to the base branch and from there
// to the test environment, and the validation runs again.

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
import { forgetUsers, leftBehind, noteUsers } from './cut-off'
import { deployFix } from './deploy'
import { FIX_PROTOCOL, fixPrompt } from './prompt'
import { fixes, guidanceOf } from './state'

const SHOWN_MS = 100

export function note(record: Stage09Memory, told: Omit<ValidationFixNote, 'at'>): void {
  fixes.note(record.project.id, told)
  store.emit(record, SHOWN_MS)
}

const MOST_FILES = 8
const LONGEST = { question: 2000, lastWords: 600 }

/** On the commit. */
export const following = {
  deploy: deployFix,
  validate: (record: Stage09Memory, replan: boolean): unknown =>
    validate(record, { begunBy: 'autopilot', replan }),
}

/** False: nothing follows, and a note tells why. */
export async function attempt(record: Stage09Memory, drive: Drive, open: Results): Promise<boolean> {
  try {
    await bringCheckout(store, record, drive)
  } catch (error) {
    drive.signal.throwIfAborted()
    tell(record, 'Couldn’t open the checkout', messageOf(error))
    return false
  }
  drive.say(`${AGENT_PRODUCT[record.agent]} is fixing the app…`)
  const change = await inCheckout(store, record, drive, tree => changeCode(record, drive, tree, open))
  if (!change) return false
  if ('wrong' in change) {
    const title = 'A scenario expects what nobody asked for'
    note(record, { source: 'agent', title, detail: change.wrong, outcome: 'applied' })
    await validateAgain(record, drive, true)
    return true
  }

  const landed = await land(record, drive, change.sha)
  if (!landed) return false

  drive.say('Deploying the fix to the test environment…')
  const checkout = record.checkout as Checkout
  const problem = await following.deploy({ projectId: record.project.id, checkout, sha: landed }, drive)
  drive.signal.throwIfAborted()
  if (problem) {
    note(record, { source: 'plovin', ...problem })
    return false
  }
  await readTarget(record)
  const title = `${AGENT_PRODUCT[record.agent]} committed ${landed.slice(0, 7)}`
  const detail = 'Deployed to test; re-running the validation.'
  note(record, { source: 'agent', title, detail, outcome: 'applied' })
  await validateAgain(record, drive, false)
  return true
}

const LOOK_MS = 1000

async function validateAgain(record: Stage09Memory, { say, signal }: Drive, replan: boolean): Promise<void> {
  say('Re-running the validation…')
  // Somebody may have been quicker.
  if (!isBusy(record)) following.validate(record, replan)
  while (!(await isIdle(record, LOOK_MS))) signal.throwIfAborted()
  signal.throwIfAborted()
}

// ── The code ─────────────────────────────────────────────────────────────────────────────────────────────────────

/** The commit on the stage's branch, or why it isn't the code that is wrong. */
type Change = { sha: string } | { wrong: string }

/** Null: nothing was changed, and a note tells why. */
async function changeCode(
  record: Stage09Memory,
  drive: Drive,
  tree: Tree,
  open: Results,
): Promise<Change | null> {
  const { id } = record.project
  const changed = await tree.changedFiles()
  const left = leftBehind(id, tree, changed)
  const before = changed.filter(path => !left.includes(path))
  noteUsers(id, before)
  try {
    // What has failed was built from there.
    await tree.catchUp()
    await tree.followBase()
    const head = await tree.head()
    const since = Date.now()
    const result = await takeTurn(record, drive, tree, { open, left })
    if (head) await joinCommits(record, drive, tree, head)
    if (isStopped(drive)) return null
    if (isDone(result)) {
      const [shared] = writtenSince(tree, before, since)
      if (shared) return tellShared(record, shared)
      const earlier = await notLive(record, drive)
      if (earlier) return { sha: earlier }
    }
    const wrong = wrongScenario(result, open)
    if (wrong) return { wrong }
    if (!isMended(record, result)) return null
    await drive.check()
    drive.say('Committing the fix…')
    const sha = await commitMended(
      drive,
      tree,
      targetOf(record),
      wordingOf(record, result, open),
      result.changed,
    )
    if (!sha) {
      tell(record, 'Couldn’t commit the fix', 'See the branch note.')
      return null
    }
    record.commit = { sha, branch: tree.branch }
    return { sha }
  } finally {
    await setAside(record, drive, tree, before).catch(() => {})
    forgetUsers(id)
  }
}

const FIXED = 'Fixes the failed automated validation.'

/** The agent finds nothing left to change, and wants nothing of the user. */
function isDone({ outcome, changed, text }: FixResult): boolean {
  const { question, blocked } = parseOutcome(text, LONGEST.question)
  return outcome === 'blocked' && !changed.length && !question && !blocked
}

/** "scenario S-02: a price in dollars", when the agent has nothing else to mend. What a release has passed is for the user to give up. */
function wrongScenario({ changed, text }: FixResult, { scenarios }: Results): string | null {
  const { blocked } = parseOutcome(text, LONGEST.question)
  const key = /^scenario (S-\d+)\b/i.exec(blocked ?? '')?.[1]?.toUpperCase()
  return !changed.length && scenarios.some(scenario => scenario.key === key && !scenario.since)
    ? blocked
    : null
}

/** What the user hasn't committed isn't committed for them. */
function tellShared(record: Stage09Memory, file: string): null {
  const title = `${AGENT_PRODUCT[record.agent]} changed what you are changing too`
  const detail = `${file} has changes of yours. Commit them or put them aside, then fix it again.`
  note(record, { source: 'plovin', title, detail, outcome: 'asked' })
  return null
}

/** A fix that never got to the test environment: its deployment failed, or the application ended before. */
const notLive = (record: Stage09Memory, { env }: Drive): Promise<string | null> =>
  lockedGit(
    record.checkout as Checkout,
    async handle => {
      const live = record.target.version && (await plumbing.sha(handle, record.target.version))
      const fixesIn = async (...range: string[]) => {
        const which = ['--no-merges', '--fixed-strings', `--grep=${FIXED}`]
        const log = await plumbing.gitOrThrow(handle, ['log', '--format=%H %at %s', ...which, ...range, '--'])
        return log.split('\n').filter(Boolean)
      }
      // A fix's copy on the base branch is another commit, of the same moment and with the same words.
      const wordsOf = (line: string) => line.slice(line.indexOf(' '))
      const known = new Set(live ? (await fixesIn(live)).map(wordsOf) : [])
      const waiting = (await fixesIn('HEAD')).find(line => !known.has(wordsOf(line)))
      return waiting?.split(' ', 1)[0] ?? null
    },
    { env, by: targetOf(record), inFolder: true },
  )

/** What is left changed must not come along with what is committed here later. */
async function setAside(record: Stage09Memory, { run }: Drive, tree: Tree, before: string[]): Promise<void> {
  const left = (await tree.changedFiles()).filter(path => !before.includes(path))
  const stash = await tree.stash('validation fix (not committed)', left)
  if (stash) store.log(record, run, [line.tool(`What the agent left changed is in git stash: ${stash}`)])
}

async function takeTurn(
  record: Stage09Memory,
  drive: Drive,
  tree: Tree,
  { open, left }: { open: Results; left: string[] },
): Promise<FixResult> {
  const { project, target, summary, product, featuresDoc } = record
  const prompt = fixPrompt({
    projectName: project.name,
    target: target.url,
    summary,
    open,
    featuresDoc: product?.replace(/ v\d+$/, '') ?? featuresDoc,
    guidance: guidanceOf(project.id),
  })
  const result = await mendWithAgent(
    drive,
    tree,
    { prompt, protocol: FIX_PROTOCOL, left },
    (askOf, conversation) =>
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

/** Agents aren't to commit by themselves. Those that have done so get one commit all the same: only one is copied to the base branch. */
const joinCommits = (record: Stage09Memory, { env }: Drive, tree: Tree, head: string): Promise<void> =>
  lockedGit(
    record.checkout as Checkout,
    async handle => {
      if ((await plumbing.currentBranch(handle)) !== tree.branch) return
      if ((await plumbing.sha(handle, 'HEAD')) === head) return
      await plumbing.gitOrThrow(handle, ['reset', '--quiet', '--soft', head])
    },
    { env, by: targetOf(record), inFolder: true },
  )

function isMended(record: Stage09Memory, result: FixResult): boolean {
  const { outcome, text } = result
  const product = AGENT_PRODUCT[record.agent]
  const { question, blocked } = parseOutcome(text, LONGEST.question)
  const wanted = question ?? blocked
  const reply = replyText(text)
  if (wanted) {
    const message = reply ? { message: reply } : {}
    note(record, {
      source: 'agent',
      title: `${product} needs you`,
      detail: wanted,
      outcome: 'asked',
      ...message,
    })
    return false
  }
  if (outcome === 'commit') return true
  if (outcome === 'failed' || (outcome === 'blocked' && !result.isIdle)) {
    const title = `${product} didn’t finish the fix`
    note(record, { source: 'agent', title, detail: result.reason, outcome: 'failed' })
    return false
  }
  const detail = lastWords(reply) || 'Nothing to deploy. Stopped so it doesn’t loop.'
  note(record, {
    source: 'agent',
    title: `${product} finished without changing any file`,
    detail,
    outcome: 'asked',
  })
  return false
}

/** "…and so the test passes." */
function lastWords(reply: string): string {
  if (reply.length <= LONGEST.lastWords) return reply
  const end = reply.slice(1 - LONGEST.lastWords)
  return `…${end.slice(end.indexOf(' ') + 1)}`
}

function wordingOf({ stage }: Stage09Memory, result: FixResult, { scenarios }: Results) {
  const title = scenarios[0]?.name ?? 'validation failures'
  const subject = result.outcome === 'commit' ? result.subject : null
  const files = result.changed.slice(0, MOST_FILES).join(', ')
  return {
    subject: fixSubject(subject, { title }, stage.number),
    body: `${FIXED}\n${files}`,
  }
}

/** Gives the commit of the base branch that has it. */
async function land(record: Stage09Memory, { env, run, say }: Drive, sha: string): Promise<string | null> {
  say('Landing the fix on the project branch…')
  record.gitError = null
  try {
    const onWaiting = (detail: string) =>
      note(record, { source: 'plovin', title: 'The fix is in a pull request', detail, outcome: 'applied' })
    const landed = await landCommitOnBase(targetOf(record), sha, { env, run, onWaiting })
    tellMended(store, record)
    return landed
  } catch (error) {
    record.gitError = messageOf(error)
    tell(record, 'Couldn’t put the fix on the project branch', record.gitError)
    return null
  }
}

const tell = (record: Stage09Memory, title: string, detail: string): void =>
  note(record, { source: 'plovin', title, detail, outcome: 'failed' })
