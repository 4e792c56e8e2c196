// Has an agent find out why a deployment failed. It reads a copy of what was deployed and what the application has gathered. What
// it reads has lines in it that any visitor of the test address can write, so it can do nothing else.

import { chooseAgent, runAgentTurn, TurnTracker } from '../../../agents'
import type { Env } from '../../../core/platform'
import { messageOf } from '../../../core/result'
import { containerVariables } from '../../../deploy/host/running-variables'
import { type Checkout, inWorkTree } from '../../../git'
import { READS_ONLY } from '../../build'
import { fetchNewest, hasCommit } from '../../common/deploying/commit'
import { masker, secretsOf } from '../../common/deploying/setup/secrets'
import { jsonAnswer } from '../../common/json-answer'
import { askOnce } from '../../common/paid'
import type { Stage08Memory } from '../memory'
import type { Diagnosis } from '../records'
import { findingsOf } from './answer'
import { readHistory, writeContext } from './context'
import type { Failure } from './failure'
import { readHost } from './host/read-host'
import { INVESTIGATION_PROTOCOL, investigationPrompt } from './prompt'

const LONGEST_TURN_MS = 15 * 60_000
const TRAIL = 8
const LONGEST_RAW = 8000

interface Investigation {
  checkout: Checkout
  env: Env
  signal: AbortSignal
  runId: string | null
  show(activity: string, trail?: string[]): void
}

/** What it adds to the diagnosis. Throws when there is nothing to tell of but the reason. */
export async function investigate(
  record: Stage08Memory,
  failure: Failure,
  { checkout, env, signal, runId, show }: Investigation,
): Promise<Partial<Diagnosis>> {
  const mask = masker(await secretsIn(record, failure, { env, signal }))
  const host = await readHost(failure, { host: record.host, env, signal, say: show })
  signal.throwIfAborted()
  show('Checking out the deployed commit…')
  const { commit, note } = await whatToRead(checkout, failure.commit, signal)
  const history = await readHistory(checkout, commit, failure.liveCommit)
  return inCopy(checkout, commit, async cwd => {
    await writeContext(cwd, { failure, host, note, history, mask })
    const agent = await chooseAgent(null, env, record.stage.tools)
    signal.throwIfAborted()
    show('Reading the failure…')
    const tracker = new TurnTracker(cwd)
    const prompt = mask(investigationPrompt(failure, note))
    const turn = await askOnce(record, [prompt, failure.setup], () =>
      runAgentTurn({
        ...READS_ONLY,
        judges: true,
        agent,
        cwd,
        sessionId: null,
        env,
        signal,
        prompt,
        appendSystemPrompt: INVESTIGATION_PROTOCOL,
        timeoutMs: LONGEST_TURN_MS,
        ...(runId && { record: { runId, purpose: 'deploy_diagnosis' } }),
        onWait: show,
        onEvent(event) {
          if (!tracker.feed(event)) return
          const trail = trailOf(tracker, TRAIL).map(mask)
          show(trail.at(-1) ?? 'Investigating…', trail)
        },
      }),
    )
    signal.throwIfAborted()
    const about = { agent: turn.engine, model: tracker.model ?? turn.model, costUsd: turn.costUsd }
    // A file of the repository may have a value in it, too.
    const text = mask(turn.text)
    const answer = turn.ok ? jsonAnswer(text) : null
    if (answer) return { ...about, status: 'done', ...findingsOf(answer) }
    const error = turn.ok
      ? 'The agent ended without its result block.'
      : turn.error || 'The agent stopped without an answer.'
    return { ...about, status: 'failed', error: mask(error), raw: text.slice(0, LONGEST_RAW) || null }
  })
}

/** The container may have been started from another computer, with values of its own: what it prints has those. */
async function secretsIn(
  { setup, host }: Stage08Memory,
  { route, plan }: Failure,
  place: Pick<Investigation, 'env' | 'signal'>,
): Promise<string[]> {
  if (!setup) return []
  const own = secretsOf(setup)
  if (route !== 'docker' || !plan || !host) return own
  // A host that can't be asked tells nothing else either.
  const env = await containerVariables({ ...place, host, add() {} }, plan.container).catch(() => ({}))
  // Only names tell which of the container's variables are secret: the image has set some of them.
  return [...own, ...secretsOf({ ...setup, env, derived: Object.keys(env), former: [] })]
}

async function inCopy<T>(checkout: Checkout, commit: string, work: (path: string) => Promise<T>): Promise<T> {
  let isMade = false
  try {
    return await inWorkTree(checkout, commit, path => {
      isMade = true
      return work(path)
    })
  } catch (error) {
    if (isMade) throw error
    const what = commit === 'HEAD' ? checkout.display : commit.slice(0, 7)
    throw new Error(`Couldn’t check out ${what} to investigate: ${messageOf(error)}`)
  }
}

export const trailOf = ({ lines }: TurnTracker, most: number): string[] =>
  lines
    .filter(({ kind }) => kind === 'tool' || kind === 'text')
    .slice(-most)
    .map(({ text }) => text)

async function whatToRead(
  checkout: Checkout,
  commit: string | null,
  signal: AbortSignal,
): Promise<{ commit: string; note: string | null }> {
  if (!commit) {
    const note = 'Plovin doesn’t know the deployed commit: this is the checkout’s current commit.'
    return { commit: 'HEAD', note }
  }
  if (await hasCommit(checkout, commit)) return { commit, note: null }
  // Somebody else may have deployed it.
  await fetchNewest(checkout, signal).catch(() => signal.throwIfAborted())
  if (await hasCommit(checkout, commit)) return { commit, note: null }
  const note = `The deployed commit ${commit.slice(0, 7)} isn’t in ${checkout.display}: this is the checkout’s current commit instead.`
  return { commit: 'HEAD', note }
}
