// Lets an agent find out why a deployment failed. It gets a copy of the deployed code, and all that the application knows of
// the failure. Any visitor of the test address can write lines that the agent reads, so it may read files and do nothing else.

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
import type { FailedDeployment } from './failure'
import { readHost } from './host/read-host'
import { INVESTIGATION_PROTOCOL, investigationPrompt } from './prompt'

const LONGEST_TURN_MS = 15 * 60_000
/** How many of the agent's latest actions are shown. */
const TRAIL_LINES = 8
const LONGEST_RAW = 8000

interface Investigation {
  checkout: Checkout
  env: Env
  signal: AbortSignal
  /** The run that the agent's costs are counted for. */
  runId: string | null
  /** Shows what goes on, and the agent's latest actions. */
  show(activity: string, trail?: string[]): void
}

/**
 * Answers the fields of the diagnosis that the investigation has found out. Throws when the agent couldn't even begin or was
 * stopped.
 */
export async function investigate(
  record: Stage08Memory,
  failure: FailedDeployment,
  { checkout, env, signal, runId, show }: Investigation,
): Promise<Partial<Diagnosis>> {
  const mask = masker(await secretsToHide(record, failure, { env, signal }))
  const host = await readHost(failure, { host: record.host, env, signal, say: show })
  signal.throwIfAborted()
  show('Checking out the deployed commit…')
  const { commit, note } = await commitToRead(checkout, failure.commit, signal)
  const history = await readHistory(checkout, commit, failure.liveCommit)

  return inCopyOfCommit(checkout, commit, async cwd => {
    await writeContext(cwd, { failure, host, note, history, mask })
    const agent = await chooseAgent(null, env, record.stage.tools)
    signal.throwIfAborted()

    show('Reading the failure…')
    const tracker = new TurnTracker(cwd)
    const prompt = mask(investigationPrompt(failure, note))
    const turn = await askOnce(record, [prompt, failure.setup], () =>
      runAgentTurn({
        ...READS_ONLY,
        // What the repository tells agents to do doesn't concern this one.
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
          const trail = trailOf(tracker, TRAIL_LINES).map(mask)
          show(trail.at(-1) ?? 'Investigating…', trail)
        },
      }),
    )
    signal.throwIfAborted()

    const agentFields = { agent: turn.engine, model: tracker.model ?? turn.model, costUsd: turn.costUsd }
    // The agent may quote a file of the repository that has a secret value in it.
    const text = mask(turn.text)
    const answer = turn.ok ? jsonAnswer(text) : null
    if (answer) return { ...agentFields, status: 'done', ...findingsOf(answer) }
    const error = turn.ok
      ? 'The agent ended without its result block.'
      : turn.error || 'The agent stopped without an answer.'
    return { ...agentFields, status: 'failed', error: mask(error), raw: text.slice(0, LONGEST_RAW) || null }
  })
}

/**
 * All values to hide from the agent. Besides those of the setup, they are the variables of the running container: another
 * computer may have started it with values of its own, and its log may have them.
 */
async function secretsToHide(
  { setup, host }: Stage08Memory,
  { route, plan }: FailedDeployment,
  place: Pick<Investigation, 'env' | 'signal'>,
): Promise<string[]> {
  if (!setup) return []
  const setupSecrets = secretsOf(setup)
  if (route !== 'docker' || !plan || !host) return setupSecrets
  // If the host can't be asked now, nothing else is read from it either, so there is nothing to hide.
  const env = await containerVariables({ ...place, host, add() {} }, plan.container).catch(() => ({}))
  // Some variables come from the image and aren't secret. Of `derived` ones, only those count that are named like a credential.
  return [...setupSecrets, ...secretsOf({ ...setup, env, derived: Object.keys(env), former: [] })]
}

/** Works in a copy of the commit. Only when the copy itself can't be made, the error says so. */
async function inCopyOfCommit<T>(
  checkout: Checkout,
  commit: string,
  work: (path: string) => Promise<T>,
): Promise<T> {
  let isMade = false
  try {
    return await inWorkTree(checkout, commit, path => {
      isMade = true
      return work(path)
    })
  } catch (error) {
    if (isMade) throw error
    const copyOf = commit === 'HEAD' ? checkout.display : commit.slice(0, 7)
    throw new Error(`Couldn’t check out ${copyOf} to investigate: ${messageOf(error)}`)
  }
}

/** The agent's latest actions, one line for each. */
export const trailOf = ({ lines }: TurnTracker, most: number): string[] =>
  lines
    .filter(({ kind }) => kind === 'tool' || kind === 'text')
    .slice(-most)
    .map(({ text }) => text)

/** The commit to copy. `note` tells the agent when that isn't the deployed one. */
async function commitToRead(
  checkout: Checkout,
  commit: string | null,
  signal: AbortSignal,
): Promise<{ commit: string; note: string | null }> {
  if (!commit) {
    const note = 'Plovin doesn’t know the deployed commit: this is the checkout’s current commit.'
    return { commit: 'HEAD', note }
  }
  if (await hasCommit(checkout, commit)) return { commit, note: null }
  // Somebody else may have deployed it, and this checkout may not have it yet.
  await fetchNewest(checkout, signal).catch(() => signal.throwIfAborted())
  if (await hasCommit(checkout, commit)) return { commit, note: null }
  const note = `The deployed commit ${commit.slice(0, 7)} isn’t in ${checkout.display}: this is the checkout’s current commit instead.`
  return { commit: 'HEAD', note }
}
